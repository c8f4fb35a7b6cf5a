#!/bin/sh
# The browser of the tests' windows. They stand on a virtual screen, which no graphics card draws.
exec chromium "$@" --disable-gpu --disable-software-rasterizer --in-process-gpu
