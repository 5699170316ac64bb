/* Keeps the schedules of timed loops, for tests: it writes down what it is asked. Who waits for its instance has that
   until somebody sets it free. */
#include <stdint.h>
#include <stdio.h>
#include <string.h>

static char gLog[1000];
static int gIsHeld;
static void Log(const char* what, const char* detail) {
    const size_t length = strlen(gLog);
    snprintf(gLog + length, sizeof gLog - length, "%s%s ", what, detail);
}
const char* AlarmsLog(void) {
    return gLog;
}
void AlarmsClearLog(void) {
    gLog[0] = 0;
}

int32_t Wait80__ZULDAN_qxalarms(void* node, uint32_t wait) {
    return (void)node, (void)wait, Log("wait", ""), 0;
}
void TSrcNewTSC__ZULDAN_qxalarms(void) {
    Log("counter", "");
}
void TSrcNewTickTimer__ZULDAN_qxalarms(void) {
    Log("ticks", "");
}
void AlarmNew__ZULDAN_qxalarms(const char* name, int32_t priority, int32_t* alarm) {
    (void)priority;
    alarm[2] = 7;
    Log("new:", name);
}
void TSrcDeleteName__ZULDAN_qxalarms(void) {
    Log("no-ticks", "");
}
void AlarmDeleteRef__ZULDAN_qxalarms(void) {
    Log("delete", "");
}
void AlarmActivate80__ZULDAN_qxalarms(void) {
    Log("activate", "");
}
void DeactivateAlarm__ZULDAN_qxalarms(void) {
    Log("deactivate", "");
}
void AbortAlarm__ZULDAN_qxalarms(void) {
    Log("abort", "");
}
void WaitForInstanceMutex__ZULDAN_qxalarms(void) {
    Log(gIsHeld ? "waits-for-ever" : "hold", "");
    gIsHeld = 1;
}
void SetInstanceMutex__ZULDAN_qxalarms(void) {
    gIsHeld = 0;
    Log("free", "");
}
