// Address filter of the web server, and the paths on its drives that need no login.
#pragma once

#include "common/lib/ip_addr.h"
#include "common/os/config.h"
#include "common/os/trace_switch.h"

namespace tarv_os {

// The networks from which the server accepts connections: "/filter
// 192.0.2.0,255.255.255.0:[2001:db8::],[ffff:ffff::]"
class http_address_filter {
public:
    void read(std::string_view list); // adds the entries of the list
    void add(const ip_addr& addr, const ip_addr& mask);
    void add_first(const ip_addr& addr, const ip_addr& mask);

    bool admits(const ip_addr& peer) const; // an empty filter admits all peers
    void write(xml_io& document, xml_io::index parent) const;

private:
    struct entry {
        ip_addr addr, mask;
    };
    std::vector<entry> entries_;
};

enum class path_right : uint8_t { read = 1, write = 2 };

// The paths that need no login to read (r) or write (w): "/cf_public
// /DRIVE/CF0/pub,r:/DRIVE/CF0/up/,rw". An entry covers the files directly in its folder, or the
// whole tree if it ends in "/".
class http_public_paths {
public:
    void read(std::string_view list); // replaces the previous entries

    bool grants(std::string_view decoded_path, path_right right,
                const trace_switch& trace = {}) const;
    void write(xml_io& document, xml_io::index parent) const;

private:
    struct entry {
        std::string path;
        bool read, write;
        bool covers(std::string_view wanted) const;
    };
    std::vector<entry> entries_;
};

// Converts the rows of the module's settings form to the options "/filter" and "/cf_public".
class http_access_form {
public:
    void read(arguments field, config_lines& lines);
    void finish(config_lines& lines) const;

private:
    std::string filter_address_text(const std::string& field);

    std::string path_, addr_, mask_; // path, address and mask of the row being read
    bool read_ = false, write_ = false;
    std::string public_paths_, filter_;
    // A malformed address or mask leaves the stored filter as it is. A filter without it might
    // admit everybody, or lock out the administrator.
    bool malformed_filter_ = false;
};

} // namespace tarv_os
