#include "common/pbx/admin/hidden_passwords.h"

#include "common/lib/str.h"

namespace tarv_os {

// Whether the text of a tag up to a quote ends in the name of an attribute for passwords.
static bool names_password(std::string_view tag) {
    tag = str::trim(tag);
    if (!tag.ends_with('='))
        return false;
    tag.remove_suffix(1);
    tag = str::trim(tag);
    return tag.ends_with("pw") || tag.ends_with("pwd") || tag.ends_with("pwdx");
}

std::string without_passwords(std::string xml) {
    size_t at = 0;
    while ((at = xml.find('<', at)) != xml.npos) {
        if (xml[++at] == '!') // an apostrophe in a comment begins no value
            continue;
        size_t start = at;
        while ((at = xml.find_first_of("\"'>", at)) != xml.npos && xml[at] != '>') {
            const char quote = xml[at];
            size_t end = std::min(xml.find(quote, at + 1), xml.size());
            if (names_password(std::string_view(xml).substr(start, at - start))) {
                xml.replace(at + 1, end - at - 1, hidden_password);
                end = at + 1 + hidden_password.size();
            }
            at = start = std::min(end + 1, xml.size());
        }
    }
    return xml;
}

} // namespace tarv_os
