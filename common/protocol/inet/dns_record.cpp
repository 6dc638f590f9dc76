#include "common/protocol/inet/dns_record.h"

#include "common/lib/str.h"

#include <algorithm>

namespace tarv_os {

const char* dns_type_name(dns_type type) {
    switch (type) {
    case dns_type::any:
        return "ANY";
    case dns_type::a:
        return "A";
    case dns_type::ns:
        return "NS";
    case dns_type::cname:
        return "CNAME";
    case dns_type::soa:
        return "SOA";
    case dns_type::ptr:
        return "PTR";
    case dns_type::mx:
        return "MX";
    case dns_type::txt:
        return "TXT";
    case dns_type::aaaa:
        return "AAAA";
    case dns_type::srv:
        return "SRV";
    case dns_type::naptr:
        return "NAPTR";
    }
    return "";
}

namespace {

// ---- Fields
// Passes the fields of each type to a visitor, in order and with their XML names. The visitor
// reads, writes or prints one field at a time, and returns false to stop.

template <class Visitor>
bool visit_fields(Visitor& v, dns_a& data) {
    return v("address", std::span(data.addr.bytes).last(4));
}

template <class Visitor>
bool visit_fields(Visitor& v, dns_aaaa& data) {
    return v("ip6address", std::span(data.addr.bytes));
}

template <class Visitor>
bool visit_fields(Visitor& v, dns_dname& data) {
    const char* name = data.type == dns_type::ns    ? "nsdname"
                       : data.type == dns_type::ptr ? "ptr"
                                                    : "cname";
    return v(name, data.name);
}

template <class Visitor>
bool visit_fields(Visitor& v, dns_mx& data) {
    return v("preference", data.preference) && v("exchanger", data.exchange);
}

template <class Visitor>
bool visit_fields(Visitor& v, dns_soa& data) {
    return v("mname", data.mname) && v("rname", data.rname) && v("serial", data.serial) &&
           v("refresh", data.refresh) && v("retry", data.retry) && v("expire", data.expire);
}

template <class Visitor>
bool visit_fields(Visitor& v, dns_txt& data) {
    return v.strings("txt", data.strings);
}

template <class Visitor>
bool visit_fields(Visitor& v, dns_srv& data) {
    return v("priority", data.priority) && v("weight", data.weight) && v("port", data.port) &&
           v("target", data.target);
}

template <class Visitor>
bool visit_fields(Visitor& v, dns_naptr& data) {
    return v("order", data.order) && v("preference", data.preference) && v("flags", data.flags) &&
           v("services", data.services) && v("regex", data.regexp) &&
           v("replacement", data.replacement);
}

class record_reader {
public:
    explicit record_reader(const packet& record) : record_(record) {}

    bool header(std::string& owner, uint32_t& ttl) {
        uint16_t length;
        return number(length) && characters(owner, length) && number(ttl);
    }

    template <std::integral T>
    bool operator()(const char*, T& field) {
        return number(field);
    }
    bool operator()(const char*, std::string& field) {
        uint8_t length;
        return number(length) && characters(field, length);
    }
    bool operator()(const char* name, std::optional<std::string>& field) {
        if (!(*this)(name, field.emplace()))
            field.reset();
        return true;
    }
    bool operator()(const char*, std::span<uint8_t> address) {
        const int size = static_cast<int>(address.size());
        return record_.read(at_, address.data(), size) == size;
    }
    bool strings(const char*, std::string& all) {
        uint8_t length; // holds the length modulo 256, so read up to the packet's end
        if (!number(length))
            return false;
        all = record_.copy_part(at_, record_.length()).str();
        return true;
    }

private:
    template <std::integral T>
    bool number(T& out) {
        return record_.read(at_, &out, sizeof(out)) == sizeof(out);
    }
    bool characters(std::string& out, size_t length) {
        out.resize(length);
        return record_.read(at_, out.data(), static_cast<int>(length)) == static_cast<int>(length);
    }

    const packet& record_;
    packet_cursor at_;
};

class record_writer {
public:
    explicit record_writer(std::string& out) : out_(out) {}

    template <std::integral T>
    bool operator()(const char*, T field) {
        out_.append(reinterpret_cast<const char*>(&field), sizeof(field));
        return true;
    }
    bool operator()(const char* name, const std::string& field) {
        const auto length = static_cast<uint8_t>(std::min<size_t>(field.size(), 255));
        (*this)(name, length);
        out_.append(field, 0, length);
        return true;
    }
    bool operator()(const char* name, const std::optional<std::string>& field) {
        return !field || (*this)(name, *field);
    }
    bool operator()(const char*, std::span<const uint8_t> address) {
        out_.append(address.begin(), address.end());
        return true;
    }
    bool strings(const char* name, const std::string& all) {
        (*this)(name, static_cast<uint8_t>(all.size()));
        out_ += all;
        return true;
    }

private:
    std::string& out_;
};

// Joins the strings of a TXT record. Returns null if a string would end after the data.
std::optional<std::string> join_strings(std::string_view strings) {
    std::string joined;
    while (!strings.empty()) {
        const size_t length = static_cast<uint8_t>(strings[0]);
        if (length >= strings.size())
            return std::nullopt;
        joined += strings.substr(1, length);
        strings.remove_prefix(1 + length);
    }
    return joined;
}

class xml_attributes {
public:
    explicit xml_attributes(std::string& out) : out_(out) {}

    template <std::integral T>
    bool operator()(const char* name, T field) {
        return print(name, lib_string("%u", field));
    }
    bool operator()(const char* name, const std::string& field) { return print(name, field); }
    bool operator()(const char* name, const std::optional<std::string>& field) {
        return field && print(name, *field);
    }
    bool operator()(const char* name, std::span<const uint8_t> address) {
        ip_addr shown = ip_addr::v4(0, 0, 0, 0);
        std::copy_backward(address.begin(), address.end(), shown.bytes.end());
        return print(name, lib_string("%a", shown));
    }
    bool strings(const char* name, const std::string& all) {
        return (*this)(name, join_strings(all));
    }

private:
    bool print(const char* name, std::string_view value) {
        out_ += lib_string(" %s=\"%s\"", name, str::xml_escape(value));
        return true;
    }

    std::string& out_;
};

} // namespace

// ---- Building

packet dns_rr_make(std::string_view owner, uint32_t ttl, dns_type type, byte_view data) {
    const auto length = static_cast<uint16_t>(std::min<size_t>(owner.size(), 0xffff));
    packet record(&length, sizeof(length));
    record.put_tail(owner.substr(0, length));
    record.put_tail(&ttl, sizeof(ttl));
    record.put_tail(data);
    record.set_sort_key(static_cast<int32_t>(type));
    return record;
}

packet dns_rr_make(std::string_view owner, uint32_t ttl, const dns_data& data) {
    const auto make = [&](auto fields) {
        std::string written;
        record_writer writer(written);
        visit_fields(writer, fields);
        return dns_rr_make(owner, ttl, fields.type, written);
    };
    return std::visit(make, data);
}

// ---- Reading

template <class Data>
static std::optional<Data> read_data(const packet& record, Data data = {}) {
    record_reader reader(record);
    std::string owner;
    uint32_t ttl;
    if (dns_rr_get_type(record) != data.type || !reader.header(owner, ttl) ||
        !visit_fields(reader, data))
        return std::nullopt;
    return data;
}

dns_type dns_rr_get_type(const packet& record) {
    return static_cast<dns_type>(record.sort_key());
}

std::string dns_rr_get_name(const packet& record) {
    std::string owner;
    uint32_t ttl;
    return record_reader(record).header(owner, ttl) ? owner : "";
}

uint32_t dns_rr_get_ttl(const packet& record) {
    std::string owner;
    uint32_t ttl;
    return record_reader(record).header(owner, ttl) ? ttl : 0;
}

ip_addr dns_rr_get_a(const packet& record) {
    const auto data = read_data<dns_a>(record);
    return data ? data->addr : ip_addr{};
}

ip_addr dns_rr_get_aaaa(const packet& record) {
    return read_data<dns_aaaa>(record).value_or(dns_aaaa{}).addr;
}

std::optional<std::string> dns_rr_get_dname(const packet& record) {
    const dns_type type = dns_rr_get_type(record);
    if (type != dns_type::ns && type != dns_type::cname && type != dns_type::ptr)
        return std::nullopt;
    const auto data = read_data<dns_dname>(record, {.type = type});
    return data ? std::optional(data->name) : std::nullopt;
}

std::optional<dns_mx> dns_rr_get_mx(const packet& record) {
    return read_data<dns_mx>(record);
}

std::optional<dns_soa> dns_rr_get_soa(const packet& record) {
    return read_data<dns_soa>(record);
}

std::optional<std::string> dns_rr_get_txt(const packet& record) {
    const auto data = read_data<dns_txt>(record);
    return data ? join_strings(data->strings) : std::nullopt;
}

std::optional<dns_srv> dns_rr_get_srv(const packet& record) {
    return read_data<dns_srv>(record);
}

std::optional<dns_naptr> dns_rr_get_naptr(const packet& record) {
    return read_data<dns_naptr>(record);
}

// ---- XML

static bool print_data(const packet& record, std::string& xml) {
    const auto print = [&](const auto& type) {
        auto data = read_data(record, type);
        xml_attributes attributes(xml);
        return data && visit_fields(attributes, *data);
    };
    const dns_type type = dns_rr_get_type(record);
    switch (type) {
    case dns_type::any:
        return true;
    case dns_type::a:
        return print(dns_a{});
    case dns_type::aaaa:
        return print(dns_aaaa{});
    case dns_type::ns:
    case dns_type::cname:
    case dns_type::ptr:
        return print(dns_dname{.type = type});
    case dns_type::soa:
        return print(dns_soa{});
    case dns_type::mx:
        return print(dns_mx{});
    case dns_type::txt:
        return print(dns_txt{});
    case dns_type::srv:
        return print(dns_srv{});
    case dns_type::naptr:
        return print(dns_naptr{});
    }
    return true;
}

std::optional<std::string> dns_rr_to_xml(const packet_list& records) {
    std::string xml;
    for (const packet& record : records) {
        std::string owner;
        uint32_t ttl;
        if (!record_reader(record).header(owner, ttl))
            return std::nullopt;
        const dns_type type = dns_rr_get_type(record);
        xml += lib_string("<rr rr-type=\"%u\" rr-name=\"%s\" name=\"%s\" ttl=\"%u\"", type,
                          dns_type_name(type), str::xml_escape(owner), ttl);
        if (!print_data(record, xml))
            return std::nullopt;
        xml += "/>\r\n";
    }
    return xml;
}

} // namespace tarv_os
