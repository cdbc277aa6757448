#!/usr/bin/env bash
# Writes the MCP bundle, through which Claude Desktop reaches the local server. Needs no network.
set -euo pipefail
[ $# = 1 ] || { echo "usage: pack.sh TARGET" >&2 && exit 2; }

sources=$(dirname "$0")
mkdir -p -- "$(dirname -- "$1")"
# The bundle is made beside its target and renamed, so that nobody opens half of it.
scratch=$(mktemp -d -- "$1.XXXXXX")
trap 'rm -rf -- "$scratch"' EXIT

sed "s/@VERSION@/$(cat "$sources/../VERSION")/" "$sources/manifest.json" >"$scratch/manifest.json"
cp -R "$sources/server" "$scratch/server"
cmake -E chdir "$scratch" cmake -E tar cf bundle.zip --format=zip manifest.json server/index.js
mv -- "$scratch/bundle.zip" "$1"
