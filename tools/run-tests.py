#!/usr/bin/env python3
"""Runs everything that tests the engine and ends with one line, "N passed, N failed".

The C++ tests run under AddressSanitizer and UBSan, those whose suite has "Thread" in its name under ThreadSanitizer
too, the C programs of tests/hosts and examples against the finished library, and last the checks of tools/checks.py.
"""
import argparse
import os
import re
import subprocess
import sys
import tempfile
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path

ROOT = Path(__file__).resolve().parent.parent
CORES = os.cpu_count() or 1
# With fewer cores, each share of the tests is larger.
SHARD_SECONDS = int(os.environ.get("SHARD_SECONDS", max(1200, 9600 // CORES)))


def run(command, **more_environment):
    """The exit code and all output; a program that hangs is ended and counts as failed."""
    with tempfile.TemporaryDirectory() as scratch:
        environment = {**os.environ, "TMPDIR": scratch, **more_environment}
        try:
            done = subprocess.run(command, stdout=subprocess.PIPE, stderr=subprocess.STDOUT, stdin=subprocess.DEVNULL,
                                  cwd=scratch, env=environment, timeout=SHARD_SECONDS)
            return done.returncode, done.stdout.decode(errors="replace")
        except subprocess.TimeoutExpired as late:
            return -1, (late.stdout or b"").decode(errors="replace") + f"\nended after {SHARD_SECONDS} s"


def run_shard(program, pattern, shard, shards):
    """One share of a GoogleTest program: (passed, failed, text to show)."""
    code, text = run([program, f"--gtest_filter={pattern}"],
                     GTEST_TOTAL_SHARDS=str(shards), GTEST_SHARD_INDEX=str(shard))
    passed = re.search(r"^\[  PASSED  \] (\d+) test", text, re.M)
    failed = re.search(r"^\[  FAILED  \] (\d+) test", text, re.M)
    if code == 0 and passed:
        return int(passed[1]), 0, ""
    # A crash prints no closing lines: it is one failure, however many tests the shard still had before it. What came
    # out of the tests that passed tells nothing, and the name of the failed one is said once more where a log ends.
    text = re.sub(r"^\[ RUN      \] (\S+)\n(?:(?!\[ RUN ).*\n)*?.*\[       OK \] \1 .*\n", "", text, flags=re.M)
    names = re.findall(r"^\[ RUN      \] (\S+)", text, re.M)
    count = int(failed[1]) if failed else 1
    return int(passed[1]) if passed else 0, count, f"{text}\nexit code {code}, in {', '.join(names) or 'no test'}\n"


def run_program(command):
    code, text = run(command)
    return (1, 0, "") if code == 0 else (0, 1, f"{' '.join(map(str, command))}: exit code {code}\n{text}\n")


def main():
    parser = argparse.ArgumentParser(description=__doc__)
    parser.add_argument("--only", choices=["sanitized", "thread-sanitized", "hosts", "checks"], action="append")
    parser.add_argument("--filter", default="*", help="a GoogleTest filter")
    options = parser.parse_args()
    wanted = options.only or ["sanitized", "thread-sanitized", "hosts", "checks"]

    build = ROOT / "build"
    jobs = []
    if "sanitized" in wanted:
        jobs += [(run_shard, build / "sanitized/qxrt_tests", options.filter, n, CORES) for n in range(CORES)]
    if "thread-sanitized" in wanted:
        jobs += [(run_shard, build / "thread-sanitized/qxrt_tests", "*Thread*", n, CORES) for n in range(CORES)]
    if "hosts" in wanted:
        hosts, examples = build / "release/tests/hosts", build / "release/examples"
        jobs += [(run_program, [hosts / host.stem]) for host in sorted((ROOT / "tests/hosts").glob("*.c"))]
        jobs += [(run_program, [examples / "tour"]), (run_program, [examples / "queue"]),
                 (run_program, ["env", "-u", "DISPLAY", examples / "play", examples / "counter.vi"])]
    if "checks" in wanted:
        jobs += [(run_program, [sys.executable, ROOT / "tools/checks.py", name])
                 for name in ("private-headers", "floors", "errors", "flags", "exports", "examples")]

    passed = failed = 0
    with ThreadPoolExecutor(CORES) as pool:
        for good, bad, text in pool.map(lambda job: job[0](*job[1:]), jobs):
            passed += good
            failed += bad
            sys.stdout.write(text)
    print(f"{passed} passed, {failed} failed")
    return 0 if failed == 0 and passed > 0 else 1


if __name__ == "__main__":
    sys.exit(main())
