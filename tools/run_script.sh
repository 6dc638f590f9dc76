#!/bin/sh
# Runs one script as a test: run_script.sh PROGRAM SCRIPT REPORT_DIRECTORY
# The test passes if the program succeeds without remarks, or if it behaves exactly as comments in
# the script say, each on its own line:
#     <!-- fails: chk failed -->      the error
#     <!-- reports: TEXT -->          a text in the report; any number of them
#     <!-- remarks: TEXT -->          a remark on a successful script; all of them, in order
program=$1
script=$2
log=$3/${script%.xml}
stated() { sed -n "s/^[[:space:]]*<!-- $1: \(.*\) -->[[:space:]]*\$/\1/p" "$script"; }

mkdir -p "$(dirname "$log")"
output=$("$program" -out "$log.xml" -in "$script" 2>&1)
status=$?

error=$(stated fails)
wrong=
if [ -z "$error" ]; then
    remarks=$(echo "$output" | sed -e 1d -e 's/^[^ ]*: //')
    if [ $status != 0 ]; then
        wrong="It failed (exit status $status)."
    elif [ "$remarks" != "$(stated remarks)" ]; then
        wrong="It passed, with other remarks than it states."
    fi
elif [ "$status $(echo "$output" | sed -n 2p)" != "1 Error: $error" ]; then
    wrong="It didn't fail with \"$error\" (exit status $status)."
fi
missing=$(stated reports | while read -r text; do
    grep -qF -e "$text" "$log.xml" || echo "Not in the report: $text"
done)
xsltproc -o "$log.html" "$(dirname "$0")/../test.xsl" "$log.xml" 2>/dev/null ||
    missing="$missing The report can't be shown as a log."
[ -z "$wrong$missing" ] && exit 0

echo "$script: $wrong $missing"
echo "--- The program said:"
echo "$output"
echo "--- The end of the report (all of it: $log.html):"
sed -e '/^<\/steps>$/,$d' -e 's/^<dbg><!\[CDATA\[/    /' -e '/^]]><\/dbg>$/d' "$log.xml" |
    tail -n 30 | cut -c 1-400
exit 1
