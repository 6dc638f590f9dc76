#!/bin/sh
# On Debian, installs missing packages needed by the build and the tests.
set -e
command -v dpkg-query >/dev/null || exit 0 # elsewhere, CMake names what is missing
packages="g++ make cmake ninja-build ccache pkg-config libssl-dev libmbedtls-dev libgtest-dev
libbenchmark-dev libldap-dev liblwip-dev xsltproc libspandsp-dev libtiff-dev libusrsctp-dev"
missing=""
for package in $packages; do
    dpkg-query -W -f='${Status}' "$package" 2>/dev/null | grep -q "install ok installed" ||
        missing="$missing $package"
done
[ -z "$missing" ] && exit 0
root=""
if [ "$(id -u)" != 0 ]; then
    root=sudo
    command -v sudo >/dev/null || {
        echo "Packages are missing. Run as root: apt-get install$missing"
        exit 1
    }
fi
echo "Installing missing packages:$missing"
$root apt-get update -qq
$root env DEBIAN_FRONTEND=noninteractive \
    apt-get install -y -qq --no-install-recommends $missing
