#!/bin/bash
# Builds the material of graph.json in the node editor, with mouse, menus and drops as graph-steps.json tells them, and
# photographs it as graph.png. What follows is done afterwards: ./graph.sh --render ball.png, or --save my.json
set -e
cd "$(dirname "$0")"
../cmake/build release cinemahost nubrix4dS24_Release
build=../build/release
QT_QPA_PLATFORM=offscreen $build/bin/cinemahost --plugins $build/plugins/S24 --engine 1030480 \
  --open graph.json --script graph-steps.json --command 1040908 "$@"
