#!/bin/sh
# Decodes messages of the H.323 stack with an independent decoder (Debian's tshark). Two ends of
# our own code agree on any mistake, so check new rows of bytes here before you add them to a
# test. Look at the values, not only for "Malformed".
#
#     echo 01003c80345678 | tools/show_h323.sh h245
#
# Input: one message per line, in hexadecimal with or without blanks. The argument is its kind:
#     h245    a message of H.245
#     olc     a fast start element
#     h450    an APDU
#     ras     a RAS message
#     tpkt    a whole Q.931 message in its frame
set -e
dissector=h245dg
head=
case $1 in
h245) frame="-l 147" ;;
olc) frame="-l 147" head=03 ;; # decoded as the corresponding request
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
