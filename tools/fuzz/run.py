#!/usr/bin/env python3
"""Runs the tests that attack the engine for hours, those with the least time first, until it is stopped.

    tools/fuzz/run.py [-j 8] [--slice 600] [--hours 1] [NamePart...]

Below build/fuzzed/attacks each test has a folder of the attacks that found new ways through the code: it goes on from
there the next time. times.json has the processor time of each, found/ the output of those that failed, and the attack:

    QXRT_FUZZ_ATTACK=found/NAME.attack QXRT_FUZZ_SEED=(at the end of the output) qxrt_tests --gtest_filter=NAME
"""
import argparse
import json
import os
import pathlib
import random
import shutil
import signal
import subprocess
import tempfile
import threading
import time

parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
parser.add_argument("-j", type=int, default=os.cpu_count(), help="how many at once")
parser.add_argument("--slice", type=int, default=600, help="seconds of each turn")
parser.add_argument("--hours", type=float, default=1, help="processor time after which a test has had enough")
parser.add_argument("names", nargs="*", default=["Fuzz"], help="parts of the tests' names")
options = parser.parse_args()

build = pathlib.Path(__file__).resolve().parents[2] / "build/fuzzed"
attacks = build / "attacks"
found = attacks / "found"
found.mkdir(parents=True, exist_ok=True)
times_file = attacks / "times.json"
times = json.loads(times_file.read_text()) if times_file.exists() else {}
lock = threading.Lock()
running = {}  # the processes by their tests


def list_tests():
    pattern = ":".join(f"*{name}*" for name in options.names)
    listed = subprocess.run([build / "qxrt_tests", "--gtest_list_tests", f"--gtest_filter={pattern}"],
                            capture_output=True, text=True, check=True).stdout
    suite = ""
    for line in listed.splitlines():
        name = line.split("#")[0].rstrip()
        if name.startswith("  "):
            yield suite + name.strip()
        elif name.endswith("."):
            suite = name


def run_slice(test, seconds):
    folder = attacks / test.replace("/", "_")
    folder.mkdir(exist_ok=True)
    scratch = tempfile.mkdtemp(dir="/dev/shm" if os.path.isdir("/dev/shm") else None)  # disks would hold the attacks up
    environment = dict(os.environ, QXRT_FUZZ_SECONDS=str(seconds), QXRT_FUZZ_FOLDER=str(folder),
                       QXRT_FUZZ_SEED=str(random.randrange(1, 2**31)), TMPDIR=scratch,
                       ASAN_OPTIONS="quarantine_size_mb=32:malloc_context_size=8")
    output = folder / "output"
    while not (build / "qxrt_tests").exists():  # it is just being linked
        time.sleep(1)
    with open(output, "w") as log:
        process = subprocess.Popen([build / "qxrt_tests", f"--gtest_filter={test}"], env=environment, cwd=scratch,
                                   stdout=log, stderr=log, start_new_session=True)
        with lock:
            running[test] = process
        latest = time.time() + options.slice * 4 + 300
        while True:
            pid, status, usage = os.wait4(process.pid, os.WNOHANG)
            if pid:
                break
            if time.time() > latest:  # it hangs: the output shows where
                subprocess.run(["gdb", "-p", str(process.pid), "-batch", "-ex", "thread apply all bt 30"], stdout=log,
                               stderr=log, check=False)
                os.killpg(process.pid, signal.SIGKILL)
                pid, status, usage = os.wait4(process.pid, 0)
                break
            time.sleep(1)
        process.returncode = status
    if status and not stopping.is_set():
        name = f"{test.replace('/', '_')}-{int(time.time())}"
        shutil.copy(output, found / f"{name}.txt")
        if os.path.exists(f"{scratch}/last"):
            shutil.copy(f"{scratch}/last", found / f"{name}.attack")
        print(f"{test} failed: {found / name}.txt", flush=True)
    shutil.rmtree(scratch, ignore_errors=True)
    return usage.ru_utime + usage.ru_stime


def work():
    while not stopping.is_set():
        with lock:
            waiting = [test for test in tests if test not in running and times.get(test, 0) < options.hours * 3600]
            if not waiting:
                return
            test = min(waiting, key=lambda name: times.get(name, 0))
            running[test] = None
        missing = int(options.hours * 3600 - times.get(test, 0)) + 1
        spent = run_slice(test, min(options.slice, missing))
        with lock:
            del running[test]
            times[test] = times.get(test, 0) + spent
            written = times_file.with_suffix(".new")
            written.write_text(json.dumps(times, indent=1))
            written.replace(times_file)  # whoever reads it meanwhile finds it whole


def stop(*_):
    stopping.set()
    for process in list(running.values()):
        if process and process.returncode is None:
            os.killpg(process.pid, signal.SIGKILL)


tests = list(list_tests())
stopping = threading.Event()
signal.signal(signal.SIGINT, stop)
signal.signal(signal.SIGTERM, stop)
workers = [threading.Thread(target=work) for _ in range(options.j)]
for worker in workers:
    worker.start()
for worker in workers:
    worker.join()
