#!/bin/sh
# Lists types that two files define in the same namespace. No compiler detects them, and the linker
# silently uses the inline functions of one type for both.
cd "$(dirname "$0")/.." || exit 1

find common test -name '*.h' -o -name '*.cpp' | sort | xargs awk '
FNR == 1 { depth = 0; scope[0] = "" }
/^namespace .*\{$/ { ++depth; scope[depth] = scope[depth - 1] ($2 == "{" ? FILENAME : $2) "::" }
/^\} \/\/ namespace/ { --depth }
/^(class|struct|union|enum) [^;(]*[{:]/ && !/^enum [^{]*;/ && last !~ /^template <>/ {
    name = $1 == "enum" && $2 == "class" ? $3 : $2
    if (name ~ /^[A-Za-z_0-9]+$/) {
        name = scope[depth] name
        if (name in file && file[name] != FILENAME) {
            print FILENAME ":" FNR ": " name " is also defined in " file[name]
            wrong = 1
        }
        file[name] = FILENAME
    }
}
{ last = $0 }
END { exit wrong || !NR }'
