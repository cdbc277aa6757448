.PHONY: run test test-sanitized build bench

# One cache serves every build folder and checkout; paths below this folder's parent are kept out of its keys.
export CCACHE_BASEDIR := $(abspath ..)
export CCACHE_NOHASHDIR := 1

run: build
	@tools/run

build:
	@tools/setup
	@cmake -S . -B build -G Ninja >/dev/null
	@ninja -C build tavro-core tavro-stand-in

test:
	@tools/setup tests
	@cmake -S . -B build -G Ninja >/dev/null
	@ninja -C build
	@ctest --test-dir build --output-on-failure -j 8

# The same tests under the address and undefined-behaviour sanitizers.
test-sanitized:
	@tools/setup tests
	@cmake -S . -B build-sanitized -G Ninja -DSANITIZE=ON >/dev/null
	@ninja -C build-sanitized
	@ctest --test-dir build-sanitized --output-on-failure -j 8

# Measures the server from outside and prints a table.
bench: build
	@ninja -C build tavro-bench
	@build/tavro-bench
