# The front door: every target sets up what is missing, builds, and runs.
PRESET ?= dev
play window: TARGETS = --target SampleBundle PostOffice HeadOffice WatchWindow # the tests can wait

.PHONY: play window test bench build setup

play: build
	tools/play build/$(PRESET)

window: build
	tools/play build/$(PRESET) window

test: build
	ctest --preset $(PRESET)

# ONLY=ShowScene measures just whole frames
bench:
	tools/setup bench
	cmake --preset release >/dev/null
	cmake --build --preset release --target Benchmarks
	build/release/bin/Benchmarks $(if $(ONLY),--benchmark_filter='$(ONLY)')

build: setup
	cmake --preset $(PRESET) >/dev/null
	cmake --build --preset $(PRESET) $(TARGETS)

setup:
	@PRESET=$(PRESET) tools/setup
