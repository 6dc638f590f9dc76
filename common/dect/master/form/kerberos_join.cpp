#include "common/dect/master/form/kerberos_join.h"

#include "common/lib/str.h"
#include "common/os/hidden_password.h"

namespace tarv_os {

static text decoded(const char* value) {
    return value ? text(str::url_decode(value)) : text();
}

void kerberos_join::server::read(arguments words, const char* prefix) {
    const auto value = [&](const char* name) {
        return str::args_value(words, lib_string("/%s-%s", prefix, name).c_str());
    };
    realm = value("realm");
    address = str::to_ip(value("address")).address;
    port = str::to_int(value("port"));
    admin_port = str::to_int(value("admin-port"));
    secondary_address = str::to_ip(value("secondary-address")).address;
    secondary_port = str::to_int(value("secondary-port"));
    secondary_admin_port = str::to_int(value("secondary-admin-port"));
}

void kerberos_join::read(arguments words) {
    realm_ = str::args_value(words, "/realm");
    default_realm_ = str::args_value(words, "/default-realm");
    host_ = str::args_value(words, "/host");
    user_ = decoded(str::args_value(words, "/user"));
    if (const char* password = str::args_value(words, "/password");
        str::view(password) != hidden_password)
        password_ = decoded(password);
    disable_local_ = str::args_value(words, "/disable-local");
    rc4_ = str::args_value(words, "/kerberos-rc4");
    force_ = str::args_value(words, "/force");
    servers_[0].read(words, "server1");
    servers_[1].read(words, "server2");
}

void kerberos_join::server::write(xml_io& xml, xml_io::index join) const {
    const xml_io::index element = xml.add_tag(join, "server");
    const auto put_place = [&](const char* name, const ip_addr& value) {
        if (!ip_addr_is_any(value))
            xml.add_attrib_ip(element, name, value);
    };
    const auto put_port = [&](const char* name, int32_t value) {
        if (value)
            xml.add_attrib_int(element, name, value);
    };
    xml.add_attrib(element, "realm", realm);
    put_place("address", address);
    put_port("port", port);
    put_port("admin-port", admin_port);
    put_place("secondary-address", secondary_address);
    put_port("secondary-port", secondary_port);
    put_port("secondary-admin-port", secondary_admin_port);
}

std::string kerberos_join::document(password how) const {
    xml_io xml;
    const xml_io::index join = xml.add_tag(xml_io::none, "join");
    xml.add_attrib(join, "realm", realm_);
    xml.add_attrib(join, "default-realm", default_realm_);
    xml.add_attrib(join, "host", host_);
    xml.add_attrib(join, "user", user_);
    xml.add_attrib(join, "password",
                   how == password::masked && !password_.empty() ? text(hidden_password)
                                                                 : password_);
    xml.add_flag(join, "disable-local", disable_local_);
    xml.add_flag(join, "force", force_);
    xml.add_flag(join, "kerberos-rc4", rc4_);
    for (const server& each : servers_)
        each.write(xml, join);
    return xml.encode().str();
}

} // namespace tarv_os
