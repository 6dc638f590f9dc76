#include "common/protocol/inet/dns/dns_message.h"

#include "common/lib/format.h"

namespace tarv_os {

constexpr size_t longest_dns_name = 255;
constexpr size_t longest_dns_label = 63;
constexpr int most_name_pointers = 128;
constexpr uint16_t class_internet = 1;

bool dns_header::read(byte_reader& in) {
    return in.u16(id) && in.u16(flags) && in.u16(questions) && in.u16(records[0]) &&
           in.u16(records[1]) && in.u16(records[2]);
}

void dns_header::write(byte_writer& out) const {
    out.u16(id).u16(flags).u16(questions).u16(records[0]).u16(records[1]).u16(records[2]);
}

std::string dns_header::str() const {
    const auto bit = [&](flag which) { return flags & which ? "1" : "0"; };
    return lib_string("QR=%s Opcode=%u AA=%s TC=%s RD=%s RA=%s RCODE=%u",
                      flags & response ? "response" : "query", flags >> 11 & 0xf,
                      bit(authoritative), bit(truncated), bit(recursion_desired),
                      bit(recursion_available), rcode());
}

// ---- Queries

std::optional<packet> dns_encode_query(uint16_t id, std::string_view name, dns_type type,
                                       bool recursion) {
    if (name.empty() || name.size() > longest_dns_name)
        return {};
    std::vector<uint8_t> bytes;
    byte_writer out(bytes);
    dns_header{id, static_cast<uint16_t>(recursion * dns_header::recursion_desired), 1}.write(out);
    for (std::string_view rest = name == "." ? "" : name; !rest.empty();) {
        const std::string_view label = rest.substr(0, rest.find('.'));
        if (label.empty() || label.size() > longest_dns_label)
            return {};
        out.u8(label.size()).bytes(label);
        rest.remove_prefix(std::min(label.size() + 1, rest.size()));
    }
    out.u8(0).u16(static_cast<uint16_t>(type)).u16(class_internet);
    return packet(bytes);
}

// ---- Responses

namespace {

// Reads a part of a message. Its names may point anywhere into the whole message.
class dns_reader : public byte_reader {
public:
    dns_reader(byte_view message, byte_view part) : byte_reader(part), message_(message) {}

    bool name(std::string& out);
    bool characters(std::string& out); // reads a length and that many characters
    std::optional<dns_data> data(dns_type type);

private:
    byte_view message_;
};

bool dns_reader::name(std::string& out) {
    out.clear();
    byte_reader* in = this;
    byte_reader elsewhere(message_);
    for (int pointers = 0;;) {
        uint8_t length, low;
        byte_view label;
        if (!in->u8(length))
            return false;
        if (!length)
            return true;
        if (length > longest_dns_label) {
            if (!in->u8(low) || ++pointers > most_name_pointers)
                return false;
            elsewhere = byte_reader(message_);
            in = &elsewhere;
            if (!in->skip((length & 0x3f) << 8 | low))
                return false;
            continue;
        }
        if (!in->bytes(length, label))
            return false;
        out.append(out.empty() ? "" : ".").append(label.characters());
        if (out.size() > longest_dns_name)
            return false;
    }
}

bool dns_reader::characters(std::string& out) {
    uint8_t length;
    byte_view text;
    const bool whole = u8(length) && bytes(length, text);
    out = text.characters();
    return whole;
}

std::optional<dns_data> dns_reader::data(dns_type type) {
    const size_t size = left().size();
    const auto result = [](bool whole, auto& fields) {
        return whole ? std::optional<dns_data>(std::move(fields)) : std::nullopt;
    };
    switch (type) {
    case dns_type::a:
        return size == 4 ? std::optional<dns_data>(dns_a{ip_addr::v4(left().data())})
                         : std::nullopt;
    case dns_type::aaaa: {
        dns_aaaa host;
        return result(size == 16 && copy(host.addr.bytes), host);
    }
    case dns_type::ns:
    case dns_type::cname:
    case dns_type::ptr: {
        dns_dname other{type};
        return result(name(other.name), other);
    }
    case dns_type::soa: {
        dns_soa zone;
        return result(name(zone.mname) && name(zone.rname) && u32(zone.serial) &&
                          u32(zone.refresh) && u32(zone.retry) && u32(zone.expire) && skip(1),
                      zone);
    }
    case dns_type::mx: {
        dns_mx mail;
        const bool whole = u16(mail.preference);
        if (!name(mail.exchange.emplace()))
            mail.exchange.reset();
        return result(whole, mail);
    }
    case dns_type::txt:
        return dns_txt{std::string(left().characters())};
    case dns_type::srv: {
        dns_srv service;
        return result(size >= 10 && u16(service.priority) && u16(service.weight) &&
                          u16(service.port) && name(service.target),
                      service);
    }
    case dns_type::naptr: {
        dns_naptr rule;
        const bool whole = u16(rule.order) && u16(rule.preference) && characters(rule.flags) &&
                           characters(rule.services) && characters(rule.regexp);
        if (!name(rule.replacement))
            rule.replacement.clear();
        return result(whole, rule);
    }
    case dns_type::any:
        break;
    }
    return {};
}

struct data_text {
    std::string operator()(const dns_a& d) const { return lib_string(" host=%a", d.addr); }
    std::string operator()(const dns_aaaa& d) const { return lib_string(" host6=%a", d.addr); }
    std::string operator()(const dns_txt& d) const { return "txt=" + d.strings; }
    std::string operator()(const dns_dname& d) const {
        return (d.type == dns_type::ns    ? "nsdame="
                : d.type == dns_type::ptr ? "ptr="
                                          : "cname=") +
               d.name;
    }
    std::string operator()(const dns_soa& d) const {
        return lib_string("mname=%s rname=%s serial=%u refresh=%u retry=%u expire=%u", d.mname,
                          d.rname, d.serial, d.refresh, d.retry, d.expire);
    }
    std::string operator()(const dns_mx& d) const {
        return lib_string("pref=%u name=%s", d.preference, d.exchange.value_or(""));
    }
    std::string operator()(const dns_srv& d) const {
        return lib_string("prio=%u weight=%u port=%u target=%s", d.priority, d.weight, d.port,
                          d.target);
    }
    std::string operator()(const dns_naptr& d) const {
        return lib_string("order=%u pref=%u flags=%s service=%s regex=%s", d.order, d.preference,
                          d.flags, d.services, d.regexp);
    }
};

class response_decoder {
public:
    response_decoder(byte_view message, const trace_switch& trace)
        : message_(message), in_(message, message), trace_(trace) {}

    std::optional<dns_sections> decode();

private:
    bool question(int number);
    bool record(int number, packet_list& section);
    bool has_more() const { return !in_.left().empty(); }

    byte_view message_;
    dns_reader in_;
    const trace_switch& trace_;
};

bool response_decoder::question(int number) {
    std::string name;
    if (!in_.name(name) || !in_.skip(4))
        return false;
    trace_("    rx query(#%i)", number);
    trace_("      query=%s", name.empty() ? "." : name);
    return true;
}

bool response_decoder::record(int number, packet_list& section) {
    std::string owner;
    uint16_t type, record_class, size;
    uint32_t ttl;
    byte_view bytes;
    trace_("    rr(#%i)", number);
    if (!(in_.name(owner) && in_.u16(type) && in_.u16(record_class) && in_.u32(ttl) &&
          in_.u16(size) && in_.bytes(size, bytes)))
        return false;
    trace_("      qtype=%u qclass=%u ttl=%u len-rdata=%u name=%s", type, record_class, ttl, size,
           owner);
    if (!size)
        return true;
    trace_("      RR=%s", dns_type_name(dns_type{type}));
    const std::optional<dns_data> data = dns_reader(message_, bytes).data(dns_type{type});
    if (data)
        section.add(dns_rr_make(owner, ttl, *data));
    if (trace_)
        trace_("        %s", data ? std::visit(data_text{}, *data) : "RR parsing failed");
    return true;
}

// A truncated response may still have the counts of the full one.
std::optional<dns_sections> response_decoder::decode() {
    static constexpr const char* titles[] = {"answer", "ns authority", "additional"};
    dns_header header;
    if (!header.read(in_) || !(header.flags & dns_header::response))
        return {};
    trace_("  rx query section");
    for (int number = 0; number < header.questions && has_more(); ++number)
        if (!question(number))
            return {};
    dns_sections sections;
    for (size_t section = 0; section < sections.size(); ++section) {
        for (int number = 0; number < header.records[section] && has_more(); ++number) {
            if (!number)
                trace_("  rx %s section", titles[section]);
            if (!record(number, sections[section]))
                return {};
        }
    }
    return sections;
}

} // namespace

std::optional<dns_sections> dns_decode_response(byte_view message, const trace_switch& trace) {
    return response_decoder(message, trace).decode();
}

} // namespace tarv_os
