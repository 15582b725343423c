#!/bin/sh
# Half of the tests' processor time went into pixels that nobody sees, and into code made quick for a long day.
# Of two `--js-flags` the last one counts, so it repeats the application's own.
exec "$TEST_CHROMIUM" --force-device-scale-factor=0.5 "$@" --js-flags="--max-semi-space-size=2 --no-opt --no-maglev"
