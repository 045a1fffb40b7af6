# make test    installs what is missing, builds and runs all tests (SANITIZE=thread: THREAD_TESTS)
# make bench   measures against the libraries that one would otherwise take
# make run     builds the module and serves it in the agent stand-in until Ctrl-C; what that and its
#              management server know are the files in DATA, which is made if it isn't there

SANITIZE ?= address
DATA ?= build/provider

.PHONY: test run bench packages

test: packages
	cmake -S . -B build/$(SANITIZE) -G Ninja -DSANITIZE=$(SANITIZE)
	cmake --build build/$(SANITIZE)
	umask 022 && ctest --test-dir build/$(SANITIZE) --output-on-failure -j$(shell nproc)

run: packages
	cmake -S . -B build/release -G Ninja -DCMAKE_BUILD_TYPE=RelWithDebInfo
	cmake --build build/release --target hostdeck_agent agent management_server
	platform/run build/release $(DATA)

bench: packages
	cmake -S . -B build/release -G Ninja -DCMAKE_BUILD_TYPE=RelWithDebInfo
	cmake --build build/release --target bench
	for program in build/release/*_bench; do $$program || exit 1; done

packages:
	@tools/install_packages
