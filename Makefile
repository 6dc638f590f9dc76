# Usage: make, make run [SCRIPT=test/scripts/my.xml], make test [PRESET=asan], make stories,
# make bench. Each target installs missing packages.
PRESET ?= dev
BUILD = build/$(PRESET)
JOBS ?= $(shell nproc)
SCRIPT ?= test/scripts/example/pbx_call.xml
# Scripts in this folder include each other's files relative to it.
SCRIPTS = test/scripts
# subst keeps a blank in the path of this project; patsubst would split there.
SCRIPT_PATH = $(subst $(CURDIR)/,,$(abspath $(SCRIPT)))
FOLDER = $(if $(filter $(SCRIPTS)/%,$(SCRIPT_PATH)),$(SCRIPTS),.)

$(if $(filter %.xml,$(MAKECMDGOALS)),$(error To run a script: make run SCRIPT=$(filter %.xml,$(MAKECMDGOALS))))

build = @cmake --preset $(PRESET) >$(BUILD).log 2>&1 || { cat $(BUILD).log; exit 1; }; \
	cmake --build $(BUILD) --target

.PHONY: all setup run test stories bench clean

all: setup
	$(build) all

setup:
	@tools/install_packages.sh
	@mkdir -p build

run: export TZ = UTC
run: setup
	$(build) module_test
	@(cd $(FOLDER) && "$(CURDIR)/$(BUILD)/module_test" -out "$(CURDIR)/out.xml" \
		-in $(patsubst $(FOLDER)/%,%,$(SCRIPT_PATH))) && echo "All steps passed."; status=$$?; \
	xsltproc -o out.html out.xml && echo "The report is in out.xml, and as a log in out.html."; \
	exit $$status

test: all
	cd $(BUILD) && ctest --output-on-failure --no-tests=error --parallel $(JOBS)

stories: export TZ = UTC
stories: setup
	$(build) play_stories
	@$(BUILD)/play_stories | xargs -P $(JOBS) -I NAME sh -c 'said=$$($(BUILD)/play_stories --brief NAME); \
		status=$$?; echo "$$said" | sed "s/^ */NAME: /"; exit $$status'

bench: PRESET = release
bench: setup
	$(build) benchmarks
	$(BUILD)/benchmarks

clean:
	rm -rf build out.xml out.html
