# Each target installs what it needs first, so that a fresh machine needs nothing but git and make.
.PHONY: run test build bench fuzz install format clean setup
PREFIX ?= /usr/local
# What "make run" opens.
VI = build/release/examples/counter.vi
# Extra words for ninja, for example NINJA_FLAGS='-l 9' when several builds share a machine.
NINJA_FLAGS ?=

run: build/release/build.ninja
	ninja -C build/release $(NINJA_FLAGS) examples_play example_vis
	build/release/examples/play "$(VI)"

build: build/release/build.ninja
	ninja -C build/release $(NINJA_FLAGS)

test: build/release/build.ninja build/sanitized/build.ninja build/thread-sanitized/build.ninja
	ninja -C build/release $(NINJA_FLAGS)
	ninja -C build/sanitized $(NINJA_FLAGS) qxrt_tests
	ninja -C build/thread-sanitized $(NINJA_FLAGS) qxrt_tests
	python3 tools/run-tests.py

bench: build
	build/release/bench/qxrt_bench $(BENCH)

# Attacks the readers of outside bytes until it is stopped: tools/fuzz/run.py --help
fuzz: build/fuzzed/build.ninja
	ninja -C build/fuzzed $(NINJA_FLAGS) qxrt_tests
	tools/fuzz/run.py $(FUZZ)

install: build/release/build.ninja
	ninja -C build/release $(NINJA_FLAGS) installed
	tools/install "$(PREFIX)"

# The lines that have changed since the last commit; a file keeps its own manner.
format: setup
	git clang-format --force

clean:
	rm -rf build

setup:
	@tools/setup

build/%/build.ninja: | setup
	cmake --preset $*
