#include "common/pbx/client/client_request.h"

#include "common/lib/str.h"

#include <algorithm>
#include <map>
#include <utility>

namespace tarv_os {

// ---- Arguments

std::optional<pbx_client_request> pbx_client_request::read(arguments words) {
    pbx_client_request request;
    std::array<bool, client_argument::names.size()> seen{};
    for (size_t at = 0; auto group = str::args_next(words, at, client_argument::names,
                                                    str::args_form::url_decoded);) {
        if (group->keyword < 0)
            continue;
        if (std::exchange(seen[group->keyword], true))
            return std::nullopt;
        request.values_[group->keyword] = std::move(group->value).value_or("");
    }
    return request;
}

uint32_t pbx_client_request::number(client_argument argument) const {
    return str::to_unsigned((*this)[argument]);
}

bool client_arguments::match(const pbx_client_request& request) const {
    bool wants_one = false, has_one = false;
    for (const entry& each : std::span(entries_).first(count_)) {
        const bool given = !request.values_[each.index].empty();
        if ((each.kind == need::required && !given) || (each.kind == need::absent && given))
            return false;
        wants_one |= each.kind == need::one_of_these;
        has_one |= each.kind == need::one_of_these && given;
    }
    return has_one || !wants_one;
}

std::string client_arguments::signed_words(const pbx_client_request& request) const {
    std::string words;
    for (const entry& each : std::span(entries_).first(count_))
        if (each.kind != need::absent)
            words.append(":").append(request.values_[each.index]);
    return words;
}

// ---- The table

using method_table = std::multimap<std::string_view, const pbx_client_method*>;

// Methods of the same name are tried in the order in which their file defines them.
static method_table& client_methods() {
    static method_table methods;
    return methods;
}

pbx_client_method::pbx_client_method(const char* name, client_arguments given, action run)
    : given(given), run(run) {
    client_methods().emplace(name, this);
}

std::vector<const pbx_client_method*> pbx_client_method::named(std::string_view name) {
    std::vector<const pbx_client_method*> found;
    for (auto [at, end] = client_methods().equal_range(name); at != end; ++at)
        found.push_back(at->second);
    return found;
}

} // namespace tarv_os
