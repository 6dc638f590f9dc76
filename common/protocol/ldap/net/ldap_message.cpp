#include "common/protocol/ldap/net/ldap_message.h"

#include "common/lib/str.h"
#include "common/protocol/ldap/net/ldap_ber.h"

namespace tarv_os {

namespace {

using reader = ldap_ber_reader;
using writer = ldap_ber_writer;

constexpr uint16_t operation_tag(uint16_t number) {
    return ldap_tag::application | ber_constructed | number;
}
constexpr uint16_t bind_tag = operation_tag(0);
constexpr uint16_t unbind_tag = ldap_tag::application | 2;
constexpr uint16_t search_tag = operation_tag(3);
constexpr uint16_t entry_tag = operation_tag(4);
constexpr uint16_t abandon_tag = ldap_tag::application | 16;
constexpr uint16_t reference_tag = operation_tag(19);
constexpr uint16_t intermediate_tag = operation_tag(25);
constexpr uint16_t simple_password_tag = ldap_tag::context | 0;
constexpr uint16_t controls_tag = ldap_tag::context | ber_constructed | 0;

constexpr std::string_view paged_oid = "1.2.840.113556.1.4.319";       // RFC 2696
constexpr std::string_view sort_oid = "1.2.840.113556.1.4.473";        // RFC 2891
constexpr std::string_view sorted_oid = "1.2.840.113556.1.4.474";      // sort response, RFC 2891
constexpr std::string_view persistent_oid = "2.16.840.1.113730.3.4.3"; // draft-ietf-ldapext-psearch

// ---- Filters: section 4.5.1

constexpr uint16_t initial_tag = ldap_tag::context | 0;
constexpr uint16_t any_tag = ldap_tag::context | 1;
constexpr uint16_t final_tag = ldap_tag::context | 2;
constexpr uint16_t extensible_match_tag = ldap_tag::context | ber_constructed | 9;

constexpr uint16_t filter_tag(ldap_filter::kind type) {
    return ldap_tag::context | (type == ldap_filter::kind::present ? 0 : ber_constructed) |
           static_cast<uint16_t>(type);
}

void write_substrings(writer& out, const std::vector<std::string>& parts) {
    for (size_t i = 0; i < parts.size(); ++i)
        if (!parts[i].empty())
            out.text(parts[i], i == 0 ? initial_tag : i + 1 == parts.size() ? final_tag : any_tag);
}

std::vector<std::string> read_substrings(reader& in) {
    std::vector<std::string> parts{in.next_tag() == initial_tag ? in.text(initial_tag) : ""};
    while (in.next_tag() == any_tag)
        parts.push_back(in.text(any_tag));
    parts.push_back(in.more() ? in.text(final_tag) : "");
    return parts;
}

void write_filter(writer& out, const ldap_filter& filter) {
    using enum ldap_filter::kind;
    if (filter.type == present)
        return out.text(filter.attribute, filter_tag(present));
    out.within(filter_tag(filter.type), [&] {
        for (const ldap_filter& term : filter.terms)
            write_filter(out, term);
        if (filter.values.empty())
            return;
        out.text(filter.attribute);
        if (filter.type == substrings)
            out.within(ldap_tag::sequence, [&] { write_substrings(out, filter.values); });
        else
            out.text(filter.values[0]);
    });
}

ldap_filter read_filter(reader& in, int depth, bool& unsupported) {
    using enum ldap_filter::kind;
    const uint16_t tag = in.next_tag();
    if (tag == extensible_match_tag) {
        unsupported = true;
        in.text(tag);
        return {};
    }
    if (depth > ldap_filter::max_depth ||
        (tag & ldap_tag::number_bits) > static_cast<uint16_t>(approximate)) {
        in.fail();
        return {};
    }

    ldap_filter filter{static_cast<ldap_filter::kind>(tag & ldap_tag::number_bits)};
    if (filter.type == present) {
        filter.attribute = in.text(filter_tag(present));
        return filter;
    }
    in.within(filter_tag(filter.type), [&](reader& content) {
        if (filter.type == all_of || filter.type == any_of || filter.type == negation) {
            while (content.more())
                filter.terms.push_back(read_filter(content, depth + 1, unsupported));
            return;
        }
        filter.attribute = content.text();
        if (filter.type == substrings)
            content.within(ldap_tag::sequence,
                           [&](reader& parts) { filter.values = read_substrings(parts); });
        else
            filter.values = {content.text()};
    });
    return filter;
}

// ---- Controls: section 4.1.11. None of ours is critical; each value is a sequence.

template <class Write>
void write_control(writer& out, std::string_view oid, Write write_value) {
    out.within(ldap_tag::sequence, [&] {
        out.text(oid);
        out.within(ldap_tag::octets, [&] { out.within(ldap_tag::sequence, write_value); });
    });
}

void write_paged(writer& out, const std::optional<ldap_paged_control>& paged) {
    if (paged)
        write_control(out, paged_oid, [&] {
            out.number(paged->size);
            out.text(paged->cookie);
        });
}

// Returns false for a control that doesn't belong to the message, or that asks for more than the
// device supports.
bool read_control_value(reader& in, std::string_view oid, ldap_message& message) {
    auto* query = std::get_if<ldap_query>(&message.content);
    auto* response = std::get_if<ldap_response>(&message.content);
    bool supported = false;
    const auto read_value = [&](auto read) {
        in.within(ldap_tag::octets, [&](reader& bytes) {
            bytes.within(ldap_tag::sequence, [&](reader& fields) { supported = read(fields); });
        });
    };

    if (oid == paged_oid && (query || response))
        read_value([&](reader& fields) {
            auto& paged = (query ? query->request.paged : response->paged).emplace();
            paged.size = fields.number();
            paged.cookie = fields.text();
            return true;
        });
    else if (oid == sort_oid && query)
        read_value([&](reader& keys) { // supports one key, without matching rule or reverse order
            keys.within(ldap_tag::sequence, [&](reader& key) {
                if (std::string attribute = key.text(); !key.more())
                    query->request.sort = {std::move(attribute)};
            });
            if (keys.more())
                query->request.sort.reset();
            return query->request.sort.has_value();
        });
    else if (oid == persistent_oid && query)
        read_value([&](reader& fields) {
            fields.number(); // kinds of changes; all are reported anyway
            // A search that also returns the entries that exist already isn't supported.
            const bool changes_only = fields.flag();
            query->request.notify_search = changes_only;
            return changes_only;
        });
    return supported;
}

void read_control(reader& in, ldap_message& message) {
    const std::string oid = in.text();
    bool critical = false;
    if (in.next_tag() == ldap_tag::boolean)
        critical = in.flag();
    const bool supported = read_control_value(in, oid, message);
    if (critical && !supported)
        message.unsupported = true;
}

// ---- Binding: sections 4.2 and 4.3

void write_content(writer& out, const ldap_bind_request& bind) {
    out.within(bind_tag, [&] {
        out.number(bind.version);
        out.text(bind.dn);
        out.text(bind.password.value_or(""), simple_password_tag);
    });
}

ldap_bind_request read_bind(reader& in) {
    ldap_bind_request bind{.version = in.number(), .dn = in.text()};
    if (in.next_tag() == simple_password_tag)
        bind.password = in.text(simple_password_tag);
    return bind;
}

void write_content(writer& out, const ldap_unbind_request&) {
    out.text({}, unbind_tag);
}

// ---- Searching: section 4.5

void write_search_controls(writer& out, const ldap_event_search& request) {
    constexpr uint32_t all_changes = 15;
    write_paged(out, request.paged);
    if (request.sort)
        write_control(out, sort_oid, [&] {
            out.within(ldap_tag::sequence, [&] { out.text(request.sort->attribute); });
        });
    if (request.notify_search)
        write_control(out, persistent_oid, [&] {
            out.number(all_changes);
            out.flag(true);  // changes only
            out.flag(false); // without the kind of change
        });
}

void write_content(writer& out, const ldap_query& query) {
    const ldap_event_search& request = query.request;
    out.within(search_tag, [&] {
        out.text(request.base);
        out.number(request.scope, ldap_tag::enumerated);
        out.number(0, ldap_tag::enumerated); // aliases aren't followed
        out.number(request.size_limit);
        out.number(0); // no time limit
        out.flag(request.attrsonly);
        write_filter(out, query.filter);
        out.within(ldap_tag::sequence, [&] {
            for (const std::string& name : request.attributes)
                if (!name.empty())
                    out.text(name);
        });
    });
    if (request.paged || request.sort || request.notify_search)
        out.within(controls_tag, [&] { write_search_controls(out, request); });
}

ldap_query read_search(reader& in, bool& unsupported) {
    ldap_query query;
    ldap_event_search& request = query.request;
    request.base = in.text();
    request.scope = in.number(ldap_tag::enumerated);
    in.number(ldap_tag::enumerated);
    request.size_limit = in.number();
    in.number();
    request.attrsonly = in.flag();
    query.filter = read_filter(in, 1, unsupported);
    in.within(ldap_tag::sequence, [&](reader& names) {
        while (names.more())
            request.attributes.push_back(names.text());
    });
    return query;
}

// In a message, each attribute appears once, with all its values.
void write_content(writer& out, const ldap_entry& entry) {
    std::vector<std::string_view> written;
    const auto write_attribute = [&](std::string_view name) {
        out.text(name);
        out.within(ldap_tag::set, [&] {
            for (const std::string& value : entry.values(name))
                if (!value.empty())
                    out.text(value);
        });
    };
    out.within(entry_tag, [&] {
        out.text(entry.dn);
        out.within(ldap_tag::sequence, [&] {
            for (const ldap_attribute& each : entry.attributes) {
                const auto same = [&](auto name) { return str::equal_nocase(name, each.name); };
                if (std::ranges::none_of(written, same))
                    out.within(ldap_tag::sequence,
                               [&] { write_attribute(written.emplace_back(each.name)); });
            }
        });
    });
}

// Each value gets a copy of the name. Limit the name, or a short message could fill the memory.
void read_attribute(reader& in, std::vector<ldap_attribute>& to) {
    constexpr size_t longest_name = 255;
    const std::string name = in.text().substr(0, longest_name);
    in.within(ldap_tag::set, [&](reader& values) {
        do
            to.push_back({name, values.more() ? values.text() : ""});
        while (values.more());
    });
}

ldap_entry read_entry(reader& in) {
    ldap_entry entry{in.text()};
    in.within(ldap_tag::sequence, [&](reader& list) {
        while (list.more())
            list.within(ldap_tag::sequence,
                        [&](reader& attribute) { read_attribute(attribute, entry.attributes); });
    });
    return entry;
}

void write_content(writer& out, const ldap_abandon_request& abandon) {
    out.number(abandon.id, abandon_tag);
}

// ---- Results, section 4.1.9, and all other operations

void write_content(writer& out, const ldap_response& response) {
    out.within(operation_tag(static_cast<uint16_t>(response.operation)), [&] {
        out.number(response.result, ldap_tag::enumerated);
        out.text({}); // matchedDN
        out.text({}); // diagnosticMessage
    });
    if (response.paged || response.sorted)
        out.within(controls_tag, [&] {
            write_paged(out, response.paged);
            if (response.sorted)
                write_control(out, sorted_oid, [&] { out.number(0, ldap_tag::enumerated); });
        });
}

void write_content(writer& out, const ldap_other_request& request) {
    out.text({}, operation_tag(static_cast<uint16_t>(request.operation) - 1));
}

void write_content(writer& out, const ldap_ignored_message&) {
    out.text({}, reference_tag);
}

// Returns false for an unknown tag.
bool read_other(reader& in, uint16_t tag, ldap_message& message) {
    using enum ldap_operation;
    for (const auto operation : {bind, search, modify, add, remove, modify_dn, compare, extended}) {
        const auto number = static_cast<uint16_t>(operation);
        if (tag == operation_tag(number)) {
            message.content = ldap_response{operation, uint32_t(in.number(ldap_tag::enumerated))};
            return true;
        }
        if (ber_same_tag(tag, operation_tag(number - 1))) { // the request has the number before
            message.content = ldap_other_request{operation};
            return true;
        }
    }
    return false;
}

void read_content(reader& in, ldap_message& message) {
    const uint16_t tag = in.next_tag();
    if (tag == abandon_tag) {
        message.content = ldap_abandon_request{in.number(tag)};
        return;
    }
    in.within(tag, [&](reader& content) {
        if (tag == bind_tag)
            message.content = read_bind(content);
        else if (tag == unbind_tag)
            message.content = ldap_unbind_request{};
        else if (tag == search_tag)
            message.content = read_search(content, message.unsupported);
        else if (tag == entry_tag)
            message.content = read_entry(content);
        else if (tag == reference_tag || tag == intermediate_tag)
            message.content = ldap_ignored_message{};
        else if (!read_other(content, tag, message))
            content.fail();
    });
}

// ---- The envelope: section 4.1.1

// Finds the length of the first message in a stream.
ldap_message::outcome frame(const packet& stream, int longest, int& length) {
    using enum ldap_message::outcome;
    constexpr uint8_t sequence = 0x30, long_form = 0x80;
    std::array<uint8_t, 6> head;
    const int known = stream.look_head(head.data(), head.size());
    byte_reader in({head.data(), static_cast<size_t>(known)});

    uint8_t tag, first;
    if (!in.u8(tag) || !in.u8(first))
        return incomplete;
    if (tag != sequence || first == long_form || first > long_form + 4)
        return malformed;
    uint32_t content = first;
    if (first > long_form && !in.number(first - long_form, content))
        return incomplete;
    if (content > static_cast<uint32_t>(longest))
        return malformed;
    length = known - in.left().size() + content;
    return length <= stream.length() ? complete : incomplete;
}

} // namespace

void ldap_message::write(packet& to) const {
    writer out(to);
    out.within(ldap_tag::sequence, [&] {
        out.number(id);
        std::visit([&](const auto& operation) { write_content(out, operation); }, content);
    });
}

ldap_message::outcome ldap_message::read(packet& stream, int longest) {
    int length = 0;
    if (const outcome framed = frame(stream, longest, length); framed != outcome::complete)
        return framed;
    const packet bytes = stream.copy_head(length);
    stream.drop_head(length);

    *this = {};
    packet_asn1_in in(bytes);
    reader(in).within(ldap_tag::sequence, [&](reader& fields) {
        id = fields.number();
        read_content(fields, *this);
        if (fields.next_tag() == controls_tag)
            fields.within(controls_tag, [&](reader& list) {
                while (list.more())
                    list.within(ldap_tag::sequence, [&](reader& one) { read_control(one, *this); });
            });
    });
    return in.failed() ? outcome::malformed : outcome::complete;
}

} // namespace tarv_os
