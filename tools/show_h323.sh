#!/bin/sh
# Shows messages of the H.323 stack to a decoder that knows the published modules (Debian's tshark).
# Two ends of our own code agree on any mistake, so whoever adds a row of bytes to a test reads it
# here first. Look at the values, not only for "Malformed".
#
#     echo 01003c80345678 | tools/show_h323.sh h245
#
# It takes a message a line, in hexadecimal with or without blanks, and one of these kinds:
#     h245    a message of H.245
#     olc     an element of fast start
#     h450    an APDU
#     ras     a RAS message
#     tpkt    a whole Q.931 message in its frame
set -e
dissector=h245dg
head=
case $1 in
h245) frame="-l 147" ;;
olc) frame="-l 147" head=03 ;; # as the request that it would be
h450) frame="-l 147" dissector=h4501 ;;
ras) frame="-u 2050,1719" ;;
tpkt) frame="-T 3000,1720" ;;
*) echo "usage: $0 h245|olc|h450|ras|tpkt < messages" >&2 && exit 2 ;;
esac

capture=$(mktemp)
trap 'rm -f "$capture"' EXIT
# shellcheck disable=SC2086
tr -d ' ' | sed -e "s/^/$head/" -e 's/../ &/g' -e 's/^/000000/' | text2pcap -q $frame - "$capture" >&2
tshark -r "$capture" -V -o "uat:user_dlts:\"User 0 (DLT=147)\",\"$dissector\",\"0\",\"\",\"0\",\"\""
