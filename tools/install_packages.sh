#!/bin/sh
# Installs what the build and the tests need and this machine lacks.
set -e
packages="g++ make cmake ninja-build ccache pkg-config libssl-dev libmbedtls-dev libgtest-dev libbenchmark-dev xsltproc"
missing=""
for package in $packages; do
    dpkg-query -W -f='${Status}' "$package" 2>/dev/null | grep -q "install ok installed" ||
        missing="$missing $package"
done
[ -z "$missing" ] && exit 0
echo "Installing missing packages:$missing"
sudo=""
[ "$(id -u)" = 0 ] || sudo=sudo
$sudo apt-get update -qq
DEBIAN_FRONTEND=noninteractive $sudo apt-get install -y -qq --no-install-recommends $missing
