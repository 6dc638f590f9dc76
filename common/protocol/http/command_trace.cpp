#include "common/protocol/http/command_trace.h"

#include "common/lib/str.h"
#include "common/os/debug.h"
#include "common/os/hidden_password.h"

namespace tarv_os {

static bool only_shows(const http_query::argument& argument) {
    constexpr std::string_view showing[] = {"xml-modes", "show", "xml-info", "phone-user",
                                            "xml-config"};
    return argument.name == "cmd" ? std::ranges::count(showing, argument.value)
                                  : argument.name == "op" && argument.value == "show";
}

// Returns a search for the object with a GUID. In a traced command, "*" replaces the GUID, and this
// search names the object.
static std::string search_by_guid(std::string_view guid) {
    std::string search = "&amp;cn=<";
    for (size_t i = 0; i < guid.size(); i += 2)
        search.append("\\").append(guid.substr(i, 2));
    return search + ">";
}

void trace_web_command(const http_head& head) {
    if (std::ranges::any_of(head.query, only_shows))
        return;
    std::string query, search;
    for (auto [name, value] : head.query) {
        if (name.empty() || value.empty() || name == "xsl" || name == "save")
            continue;
        const std::string small = str::to_lower(str::url_decode(name));
        if (str::contains(small, "pwd") || str::contains(small, "pass"))
            value = hidden_password;
        else if (name == "guid" && value != "*")
            search = search_by_guid(std::exchange(value, "*"));
        query += lib_string("%s%s=%s", query.empty() ? "?" : "&amp;", name, value);
    }
    if (!head.query.find("cn"))
        query += search;
    debug::printf("<command>%s%s</command>", head.uri, query);
}

} // namespace tarv_os
