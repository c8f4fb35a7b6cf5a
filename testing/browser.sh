#!/bin/sh
# The browser of the tests' windows. Starting it is most of what a test costs, so it does without the processes that
# only speed up later windows or a real screen. Of each list of features only the last one counts, so these lists
# repeat what the program has asked for.
exec chromium "$@" \
  --disable-gpu --disable-software-rasterizer --in-process-gpu \
  --enable-features=EnablePortBoundCookies,NetworkServiceInProcess2 \
  --disable-features=SpareRendererForSitePerProcess
