#include "common/protocol/ldap/directory/ldap_search.h"

#include "common/lib/document/xml_body.h"
#include "common/protocol/ldap/directory/ldap_dn.h"

namespace tarv_os {

static bool is_requested(const ldap_event_search& request, std::string_view name) {
    return request.attributes.empty() ||
           std::ranges::any_of(request.attributes, [&](const std::string& requested) {
               return requested == "*" || str::equal_nocase(requested, name);
           });
}

static ldap_entry without_settings(ldap_entry entry) {
    std::erase_if(entry.attributes,
                  [](const ldap_attribute& each) { return str::equal_nocase(each.name, "pbx"); });
    return entry;
}

static ldap_entry with_requested_attributes(const ldap_query& query, const ldap_entry& entry) {
    ldap_entry shown{entry.dn};
    for (const auto& [name, value] : entry.attributes)
        if (is_requested(query.request, name))
            shown.attributes.push_back({name, query.request.attrsonly ? "" : value});
    return query.hides_settings ? without_settings(std::move(shown)) : std::move(shown);
}

static bool is_selected(const ldap_query& query, const ldap_entry& entry) {
    if (query.request.flags & ldap_search_flag::visible_only &&
        (str::is_true(entry.value("hide")) || is_reserved_cn(entry.value("cn"))))
        return false;
    const bool hides = query.hides_settings && !entry.value("pbx").empty();
    return hides ? query.filter.matches(without_settings(entry)) : query.filter.matches(entry);
}

static bool is_whole_context(const naming_context& context, std::string_view base) {
    return base.empty() || ldap_split_dn(base) == std::vector{context.name()};
}

namespace {

// The nodes of a PBX's numbering plan: its objects of the type "loc", by their H.323 names.
class node_numbers {
public:
    explicit node_numbers(const naming_context& context) {
        for (const auto& [cn, entry] : context.entries())
            for (const auto& [name, value] : entry.attributes)
                if (value.starts_with("<pseudo ") &&
                    xml_body_reader(value).root().attribute("type") == "loc")
                    nodes_[entry.value("h323")] = &entry;
    }

    // The numbers of the nodes from the root down to the entry's.
    std::string prefix_of(const ldap_entry& entry) const {
        constexpr int max_depth = 8;
        std::string prefix;
        std::string_view name = entry.value("node");
        for (int depth = 0; depth < max_depth && name != "root"; ++depth) {
            const auto node = nodes_.find(name);
            if (name.empty() || node == nodes_.end())
                break;
            prefix.insert(0, node->second->value("e164"));
            name = node->second->value("node");
        }
        return prefix;
    }

private:
    std::map<std::string_view, const ldap_entry*> nodes_;
};

// The execution of one search.
class search_run {
public:
    search_run(const naming_context& context, const ldap_query& query)
        : context_(context), query_(query), request_(query.request) {}

    ldap_event_search_result run();

private:
    // An entry's place in the order of the search.
    struct place {
        std::string_view key; // value of the attribute to sort by
        std::string_view cn;
    };
    std::string_view sort_attribute() const;
    place place_of(const ldap_entry& entry) const;
    bool comes_before(const place& a, const place& b) const;
    std::optional<place> last_of_previous_page() const;

    void walk_by_cn();
    void walk_by_usn();
    void walk_sorted();
    bool offer(const ldap_entry& entry); // adds it if it matches; false if the result is full
    void add_number_from_root(const ldap_entry& entry, ldap_entry& shown);

    const naming_context& context_;
    const ldap_query& query_;
    const ldap_event_search& request_;
    ldap_event_search_result result_;
    const ldap_entry* last_ = nullptr;
    std::optional<node_numbers> nodes_;
};

ldap_event_search_result search_run::run() {
    result_.context = request_.context;
    if (request_.paged)
        result_.paged.emplace();

    if (!is_whole_context(context_, request_.base)) {
        const ldap_entry* entry = context_.find(context_.cn_of(request_.base).value_or(""));
        if (entry)
            offer(*entry);
        else
            result_.result = ldap_result::no_such_object;
    } else if (request_.paged && !request_.paged->size) {
        // size 0: the client abandons its paged search (RFC 2696, section 3)
    } else if (str::equal_nocase(sort_attribute(), "cn")) {
        walk_by_cn();
    } else if (str::equal_nocase(sort_attribute(), "usn")) {
        walk_by_usn();
    } else {
        walk_sorted();
    }
    return std::move(result_);
}

std::string_view search_run::sort_attribute() const {
    return request_.sort ? std::string_view(request_.sort->attribute) : "cn";
}

search_run::place search_run::place_of(const ldap_entry& entry) const {
    return {entry.value(sort_attribute()), entry.value("cn")};
}

bool search_run::comes_before(const place& a, const place& b) const {
    const int order = ldap_compare_values(sort_attribute(), a.key, b.key);
    return order ? order < 0 : naming_context::cn_order()(a.cn, b.cn);
}

// The cookie has the cn of that page's last entry, a zero byte, and the value of the attribute to
// sort by.
std::optional<search_run::place> search_run::last_of_previous_page() const {
    const std::string_view cookie = request_.paged ? request_.paged->cookie : std::string_view();
    const size_t zero = cookie.find('\0');
    if (zero == cookie.npos)
        return std::nullopt;
    return place{cookie.substr(zero + 1), cookie.substr(0, zero)};
}

// If the filter demands a cn, visits only the entries with that cn.
void search_run::walk_by_cn() {
    const auto& entries = context_.entries();
    const auto last = last_of_previous_page();
    const std::string* only = query_.filter.required_cn();
    const naming_context::cn_order::any_case demanded{only ? *only : std::string_view()};

    auto at = last   ? entries.upper_bound(last->cn)
              : only ? entries.lower_bound(demanded)
                     : entries.begin();
    for (; at != entries.end() && !(only && entries.key_comp()(demanded, at->first)); ++at)
        if (!offer(at->second))
            return;
}

void search_run::walk_by_usn() {
    const auto last = last_of_previous_page();
    const uint64_t usn = last ? std::strtoull(std::string(last->key).c_str(), nullptr, 10) : 0;
    for (auto at = context_.by_usn().upper_bound(usn); at != context_.by_usn().end(); ++at)
        if (!offer(*at->second))
            return;
}

void search_run::walk_sorted() {
    const auto last = last_of_previous_page();
    std::vector<const ldap_entry*> rest;
    for (const auto& [cn, entry] : context_.entries())
        if ((!last || comes_before(*last, place_of(entry))) && is_selected(query_, entry))
            rest.push_back(&entry);
    std::ranges::sort(rest, [&](const ldap_entry* a, const ldap_entry* b) {
        return comes_before(place_of(*a), place_of(*b));
    });
    for (const ldap_entry* entry : rest)
        if (!offer(*entry))
            return;
}

bool search_run::offer(const ldap_entry& entry) {
    if (!is_selected(query_, entry))
        return true;
    const size_t found = result_.entries.size();
    if (found && found == request_.size_limit) {
        result_.result = ldap_result::size_limit_exceeded;
        return false;
    }
    if (found && request_.paged && found == request_.paged->size) {
        const place last = place_of(*last_);
        result_.paged->cookie.assign(last.cn).append(1, '\0').append(last.key);
        return false;
    }

    last_ = &entry;
    ldap_entry& shown = result_.entries.emplace_back(with_requested_attributes(query_, entry));
    if (request_.flags & ldap_search_flag::number_from_root)
        add_number_from_root(entry, shown);
    return true;
}

void search_run::add_number_from_root(const ldap_entry& entry, ldap_entry& shown) {
    constexpr char attribute[] = "otherTelephoneNumber";
    if (entry.value("e164").empty() || !is_requested(request_, attribute))
        return;
    if (!nodes_)
        nodes_.emplace(context_);
    shown.attributes.push_back({attribute, nodes_->prefix_of(entry).append(entry.value("e164"))});
}

} // namespace

ldap_event_search_result ldap_search_in(const naming_context& context, const ldap_query& query) {
    return search_run(context, query).run();
}

ldap_notification::ldap_notification(naming_context& context, ldap_query query, report changed)
    : watcher_(context, [&context, query = std::move(query),
                         changed = std::move(changed)](const ldap_entry& entry) {
          if (!is_whole_context(context, query.request.base) &&
              context.cn_of(query.request.base) != context.cn_of(entry.dn))
              return;
          if (entry.is_deleted())
              changed(entry);
          else if (is_selected(query, entry))
              changed(with_requested_attributes(query, entry));
      }) {}

} // namespace tarv_os
