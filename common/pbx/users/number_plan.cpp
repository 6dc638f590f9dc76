#include "common/pbx/users/number_plan.h"

#include "common/lib/str.h"
#include "common/pbx/users/pbx_location_user.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_table.h"

namespace tarv_os {
namespace {

using outcome = pbx_destination::outcome;

constexpr size_t max_node_depth = 8;

// A found object beats an incomplete number. Of two found objects, the longer number wins.
void keep_better(pbx_destination& best, pbx_destination other) {
    if (other.result > best.result || (other && best && other.rest.size() < best.rest.size()))
        best = std::move(other);
}

bool begins_a_number(const pbx_location& node, std::string_view digits) {
    const auto longer = node.numbers().upper_bound(digits);
    return longer != node.numbers().end() && longer->first.starts_with(digits);
}

// Searches a node and those below it.
pbx_destination search_down(const pbx_location& node, std::string_view digits,
                            size_t steps_left = max_node_depth) {
    if (!steps_left)
        return {};
    pbx_destination best;
    if (digits.empty() || begins_a_number(node, digits))
        best.result = outcome::incomplete;
    for (size_t length = digits.size(); length > 0 && !best; --length) {
        pbx_user* object = node.find_number(digits.substr(0, length));
        if (!object)
            continue;
        const std::string_view rest = digits.substr(length);
        const pbx_location_user* inner = pbx_location_user::of(*object);
        if (inner && inner->location())
            keep_better(best, search_down(*inner->location(), rest, steps_left - 1));
        else if (rest.empty() || object->kind() == user_kind::gateway)
            best = {outcome::found, object, std::string(rest)};
    }
    return best;
}

// Escape digits lead up only from the node in which the user dials, and from those above it. So a
// number can't lead down and up again, which would be a way past number filters.
pbx_destination search_from(const pbx_location& node, std::string_view digits) {
    pbx_destination best = search_down(node, digits);
    const std::string& escape = node.escape();
    if (!node.above() || escape.empty())
        return best;
    if (digits.starts_with(escape))
        keep_better(best, search_from(*node.above(), digits.substr(escape.size())));
    else if (escape.starts_with(digits))
        keep_better(best, {outcome::incomplete});
    return best;
}

// The digits that lead from the upper node down to the lower one. None if the lower node isn't
// below the upper one.
std::optional<std::string> way_down(const pbx_location& upper, const pbx_location& lower,
                                    std::string_view separator = {}) {
    std::string digits;
    const pbx_location* at = &lower;
    for (size_t depth = 0; at != &upper; ++depth, at = at->above()) {
        if (depth == max_node_depth || !at->above())
            return std::nullopt;
        digits.insert(0, separator).insert(0, at->object()->address().number.digits());
    }
    return digits;
}

} // namespace

void number_plan::start(std::string_view local_location) {
    root_ = locations_.get("root");
    local_ = locations_.get(local_location);
}

void number_plan::stop() {
    root_.reset();
    local_.reset();
}

pbx_destination number_plan::find(const pbx_location& node, const party_number& number,
                                  const ucs2_text& name) const {
    if (!number.digit_count())
        return name ? find_name(name.utf8()) : pbx_destination{outcome::incomplete};
    pbx_destination best = search_from(node, number.digits());
    for (const pbx_location* other : {root_.get(), local_.get()})
        if (other && other != &node)
            keep_better(best, search_down(*other, number.digits()));
    return best;
}

pbx_destination number_plan::find_name(const std::string& name) const {
    pbx_user* object = users_.find_user_by_h323(name);
    if (!object)
        object = users_.find_user_by_email(name);
    if (const size_t at = name.rfind('@'); !object && at != name.npos)
        if (pbx_user* slave = users_.find_domain(name.substr(at + 1)))
            return {.result = outcome::found, .object = slave, .by_domain = true};
    if (!object || object->cn() == admin_cn || object == users_.find(built_in::unknown))
        return {};
    return {outcome::found, object};
}

pbx_user* number_plan::find_user_by_number(std::string_view digits, search how) const {
    if (!root_)
        return nullptr;
    if (how != search::next) {
        const pbx_destination exact = find(*root_, party_number(party_number::unknown, digits));
        if (exact && exact.rest.empty())
            return exact.object;
        if (how == search::exact)
            return nullptr;
    }
    // The next number in sorting order, as dialled in the root.
    pbx_user* first = nullptr;
    std::string first_digits;
    for (const pbx_location& node : locations_.all()) {
        const auto prefix = way_from_root(node);
        if (!prefix)
            continue;
        const auto& numbers = node.numbers();
        const auto next = digits.starts_with(*prefix)
                              ? numbers.upper_bound(digits.substr(prefix->size()))
                          : digits < *prefix ? numbers.begin()
                                             : numbers.end();
        if (next != numbers.end() && (!first || *prefix + next->first < first_digits)) {
            first = next->second;
            first_digits = *prefix + next->first;
        }
    }
    return first;
}

std::string number_plan::new_e164(const pbx_location& node, std::string_view first) {
    if (first.empty() || !std::ranges::all_of(first, str::is_digit))
        return {};
    std::string digits(first);
    while (node.find_number(digits)) {
        const size_t last = digits.find_last_not_of('9');
        if (last == digits.npos)
            return {};
        ++digits[last];
        std::fill(digits.begin() + last + 1, digits.end(), '0');
    }
    return digits;
}

std::string number_plan::node_prefix(const pbx_location& node, std::string_view separator) const {
    return root_ ? way_down(*root_, node, separator).value_or("") : "";
}

std::optional<std::string> number_plan::way_from_root(const pbx_location& node) const {
    if (!root_)
        return std::nullopt;
    const auto below_root = way_down(*root_, node);
    return below_root ? below_root : way_down(*local_, node);
}

party_number number_plan::from_root(const pbx_user& user) const {
    party_number number = user.address().number;
    if (number.digit_count())
        number.prefix(way_from_root(user.node()).value_or(""));
    return number;
}

party_number number_plan::without_escape(party_number dialled, const pbx_location& from) {
    for (const pbx_location* at = &from;
         at->above() && !at->escape().empty() && dialled.digits().starts_with(at->escape());
         at = at->above())
        dialled.strip_digits(static_cast<int>(at->escape().size()));
    return dialled;
}

// The escape digits of each node lead to the node above it. The way goes up to the first node that
// has the number's node below it, and then down. If a node has no escape digits, returns the number
// as dialled from the root.
party_number number_plan::as_dialled(party_number number, const pbx_location& of,
                                     const pbx_location& from) const {
    if (!number.digit_count())
        return number;
    std::string way_up;
    const pbx_location* at = &from;
    for (size_t depth = 0; depth <= max_node_depth; ++depth, at = at->above()) {
        if (const auto down = way_down(*at, of)) {
            number.prefix(way_up + *down);
            return number;
        }
        if (!at->above() || at->escape().empty())
            break;
        way_up += at->escape();
    }
    number.prefix(way_from_root(of).value_or(""));
    return number;
}

party_number number_plan::as_dialled(const pbx_user& called, const pbx_location& from) const {
    return as_dialled(called.address().number, called.node(), from);
}

party_number number_plan::redialled(party_number dialled, const pbx_location& in,
                                    const pbx_location& from) const {
    if (&in == &from || !dialled.digit_count())
        return dialled;
    const pbx_destination found = find(in, dialled);
    if (!found) { // perhaps a number of another PBX, to which escape digits lead, too
        party_number above = without_escape(dialled, in);
        const bool is_above = above.digit_count() < dialled.digit_count();
        return as_dialled(std::move(above), is_above ? root() : in, from);
    }
    const size_t own = found.object->address().number.digits().size() + found.rest.size();
    dialled.strip_digits(dialled.digit_count() - static_cast<int>(own));
    return as_dialled(std::move(dialled), found.object->node(), from);
}

} // namespace tarv_os
