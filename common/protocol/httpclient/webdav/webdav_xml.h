// Reads the "multistatus" that answers a PROPFIND (RFC 4918, 14.16) as it arrives, in constant
// memory.
#pragma once

#include "common/lib/document/xml.h"

#include <set>

namespace tarv_os {

struct webdav_entry {
    std::string href; // URL of the resource, decoded
    bool collection = false;
    uint32_t size = 0;
    int64_t created = 0; // date of creation in seconds since 1970
    int64_t modified = 0;
};

class webdav_xml_callback {
public:
    virtual void put_entry(webdav_entry entry) = 0; // must not delete the reader

protected:
    ~webdav_xml_callback() = default;
};

class webdav_xml {
public:
    webdav_xml(webdav_xml_callback& callback, bool traced);
    ~webdav_xml();

    // Reads the next piece of the text. Returns false if a response is too long. After a syntax
    // error, the rest is ignored.
    bool read(packet piece);

private:
    struct window;
    bool make_room();
    void read_responses();
    void read_element(xml_io::index element, std::string_view inside, webdav_entry& entry);
    void trace_date(std::string_view name, std::string_view text, int64_t date) const;
    void read_prefixes(xml_io::index element);
    // Name in lower case; empty if the element isn't in the DAV namespace.
    std::string local_name(xml_io::index element);

    webdav_xml_callback& callback_;
    const trace_switch trace_;
    std::unique_ptr<window> window_;
    xml_io::index last_read_ = xml_io::none; // the last child of the top element that was read
    bool ended_ = false;
    std::set<std::string> prefixes_{"dav"}; // prefixes of the DAV namespace, in lower case
};

int64_t http_date_seconds(std::string_view text); // reads a date in any format of RFC 2616, 3.3.1
int64_t iso_date_seconds(std::string_view text);  // reads a date in the format of RFC 3339

} // namespace tarv_os
