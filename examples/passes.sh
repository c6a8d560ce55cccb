#!/bin/bash
# Renders first.json with fifteen of its passes, and lays them out as passes.png.
set -e
cd "$(dirname "$0")"
../cmake/install-packages imagemagick fonts-dejavu-core
work=$(mktemp -d)
document=passes-$$.json  # beside its textures
trap 'rm -rf "$work" "$document"' EXIT

depth='"10401": {"custom": 1033966, "data": {"0": 0, "1": 90.0}}, "10402": {"custom": 1033966, "data": {"0": 0, "1": 270.0}}'
passes=(Direct:1 Indirect:3 Reflect:4 Refract:5 Translucency:6 Emission:2 Shadows:20
        'LightSelect:24, "10910": {"custom": 1009290, "data": [["bulb", 0]]}' SourceColor:21 RawComponent:19
        NormalsShading:9 NormalsDotProduct:7 "ZDepth:12, $depth" ID:13
        'Mask:14, "10830": 0, "10840": {"custom": 1009290, "data": [["vase", 0]]}')
nodes= names=(Image)
for pass in "${passes[@]}"; do
  name=${pass%%:*}
  names+=("$name")
  nodes+="${nodes:+, }{\"type\": 1033780, \"name\": \"$name\", \"params\": {\"10101\": ${pass#*:}}}"
done
sed -e "s|^  \"objects\": \[|  \"hooks\": [{\"type\": 1037467, \"params\": {\"10000\": true}, \"lists\": {\"CMultipass\": [$nodes]}}],\n&|" \
    -e 's|"params": {"5300": 1030480,|"multipass": [{"params": {"1000": 1}}, {"params": {"1000": 12}}], "params": {"5200": true, "5203": 9001, "5300": 1030480,|' \
    first.json > "$document"
../render "$document" -o "$work/picture.png" --size 600x375

files=()
for name in "${names[@]}"; do files+=(-label "$name" "$work/picture_$name.png"); done
montage -depth 8 -background '#f4f4f4' -font DejaVu-Sans -pointsize 15 "${files[@]}" -tile 4x -geometry 300x188+6+4 passes.png
echo "The sheet is $(realpath passes.png)"
