#include "common/pbx/record/pbx_filter.h"

namespace tarv_os {

static std::string_view prefix_of_pattern(std::string_view pattern) {
    return pattern.substr(0, pattern.find('.'));
}

// Compares only as many digits as the shorter text has.
static bool fits_pattern(std::string_view pattern, std::string_view digits) {
    const std::string_view prefix = prefix_of_pattern(pattern);
    for (size_t i = 0; i < std::min(prefix.size(), digits.size()); ++i)
        if (prefix[i] != '?' && prefix[i] != digits[i])
            return false;
    return true;
}

bool filter_table::is_on(const destination& each) const {
    return each.condition.name.empty() || each.condition.holds(value_of_(each.condition.name));
}

// ---- Whether numbers may be called

bool filter_table::allows(std::string_view filter, const party_number& number) const {
    visits seen;
    return number.length() <= 1 || evaluate(filter, number.digits(), seen) != verdict::barred;
}

// Skips a filter that was already tried at the same digit of the number: either it didn't match, or
// the filters refer to each other in a circle.
filter_table::verdict filter_table::evaluate(std::string_view name, std::string_view digits,
                                             visits& seen) const {
    const pbx_filter* filter = filters_.find(name);
    if (!filter || std::ranges::count(seen, std::pair{filter, digits.size()}))
        return verdict::no_match;
    seen.emplace_back(filter, digits.size());

    for (const destination& each : filter->record().destinations) {
        if (!fits_pattern(each.pattern, digits) || !is_on(each))
            continue;
        if (digits.size() < each.pattern.size() || each.next == "ok")
            return verdict::allowed;
        if (each.next == "nok")
            return verdict::barred;
        const verdict further = evaluate(each.next, digits.substr(each.pattern.size()), seen);
        if (further != verdict::no_match)
            return further;
    }
    return verdict::no_match;
}

// ---- Defining

filter_table::filter_ref filter_table::acquire(const std::string& name) {
    return filter_record::is_name(name) ? filters_.get(name) : nullptr;
}

void filter_table::define(const std::vector<filter_record>& filters) {
    for (const auto& before : defined_)
        before->set({before->record().name});
    defined_.clear();

    for (const filter_record& given : filters) {
        if (!filter_record::is_name(given.name))
            continue;
        pbx_filter& filter = *defined_.emplace_back(filters_.get(given.name));
        filter_record ordered = filter.record();
        add_destinations(ordered, given);
        for (const destination& each : ordered.destinations)
            if (each.leads_on())
                defined_.push_back(filters_.get(each.next));
        filter.set(std::move(ordered));
    }
}

std::vector<filter_record> filter_table::records() const {
    std::vector<filter_record> all;
    for (const pbx_filter& filter : filters_.all())
        all.push_back(filter.record());
    return all;
}

void filter_table::add_destinations(filter_record& to, const filter_record& from) {
    for (const destination& added : from.destinations)
        add_destination(to.destinations, added);
}

// The first destination that fits a number decides. So a longer pattern goes before a shorter one
// that fits the same numbers, even if the condition of either doesn't hold now. The new destination
// is left out only if another one without a condition always hides it.
void filter_table::add_destination(std::vector<destination>& to, const destination& added) {
    const size_t length = added.pattern.size();
    const auto covers = [&](const destination& each) {
        return prefix_of_pattern(each.pattern).size() <= length &&
               fits_pattern(each.pattern, added.pattern);
    };
    const auto hides = [&](const destination& each) {
        return covers(each) && (each.condition.name.empty() || each.pattern.size() <= length);
    };
    auto at = std::ranges::find_if(to, hides);
    if (at != to.end() && at->pattern.size() >= length) {
        if (length && length < at->pattern.size())
            return;
        do // equally long patterns keep their order
            ++at;
        while (at != to.end() && covers(*at) && at->pattern.size() == length);
    }
    to.insert(at, added);
}

} // namespace tarv_os
