#include "common/protocol/http/webdav/dav_properties.h"

#include "common/lib/date.h"
#include "common/lib/document/xml_body.h"
#include "common/protocol/http/webdav/dav_locks.h"

namespace tarv_os {

// The properties by their bit numbers. Language, entity tag and source are never returned.
constexpr std::string_view dav_property_names[] = {
    "creationdate",   "displayname", "getcontentlanguage", "getcontentlength",
    "getcontenttype", "getetag",     "getlastmodified",    "lockdiscovery",
    "resourcetype",   "source",      "supportedlock"};

static uint32_t dav_property_bit(std::string_view element_name) {
    for (size_t i = 0; i < std::size(dav_property_names); ++i)
        if (str::contains(element_name, dav_property_names[i]))
            return 1u << i;
    return 0;
}

dav_properties::dav_properties(const packet& body) {
    const xml_body_reader document(body, max_dav_body);
    const xml_body_element list = document.root().first_child();
    if (!str::contains(document.root().name(), "propfind") || !str::contains(list.name(), "prop") ||
        str::contains(list.name(), "allprop"))
        return;
    wanted_ = 0;
    for (const xml_body_element& property : list.children())
        wanted_ |= dav_property_bit(property.name());
}

static std::string iso_date_text(int64_t seconds) {
    const std::tm t = lib_gmtime(seconds);
    return lib_string("%04i-%02i-%02iT%02i:%02i:%02iZ", t.tm_year + 1900, t.tm_mon + 1, t.tm_mday,
                      t.tm_hour, t.tm_min, t.tm_sec);
}

packet dav_properties::response(const dav_path& path, const dav_entry& entry,
                                const webdav_lock* lock) const {
    xml_io document;
    const xml_io::index response = document.add_tag(xml_io::none, "DAV:response");
    document.add_content(document.add_tag(response, "DAV:href"), path.href());
    const xml_io::index propstat = document.add_tag(response, "DAV:propstat");
    document.add_content(document.add_tag(propstat, "DAV:status"), "HTTP/1.1 200 OK");
    const xml_io::index properties = document.add_tag(propstat, "DAV:prop");

    const auto add =
        [&](const char* name) -> std::optional<xml_io::index> { // null if the property isn't wanted
        if (wanted_ & dav_property_bit(name))
            return document.add_tag(properties, name);
        return {};
    };
    const auto add_text = [&](const char* name, std::string_view value) {
        if (const auto element = add(name))
            document.add_content_escaped(*element, value);
    };
    if (const auto type = add("DAV:resourcetype"); type && entry.directory)
        document.add_tag(*type, "DAV:collection");
    add_text("DAV:getcontenttype", dav_content_type(entry.name));
    add_text("DAV:getcontentlength", std::to_string(entry.size));
    add_text("DAV:creationdate", iso_date_text(entry.created));
    add_text("DAV:getlastmodified", date_text(entry.modified));
    if (!entry.name.empty())
        add_text("DAV:displayname", entry.name);
    if (const auto discovery = add("DAV:lockdiscovery"); discovery && lock)
        lock->write(document, *discovery);
    if (const auto supported = add("DAV:supportedlock")) {
        for (const char* scope : {"DAV:exclusive", "DAV:shared"}) {
            const xml_io::index kind = document.add_tag(*supported, "DAV:lockentry");
            document.add_tag(document.add_tag(kind, "DAV:lockscope"), scope);
            document.add_tag(document.add_tag(kind, "DAV:locktype"), "DAV:write");
        }
    }
    return document.encode();
}

} // namespace tarv_os
