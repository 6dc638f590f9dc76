// The parts of a URL.
#pragma once

#include <string>
#include <string_view>

namespace tarv_os {

// The parts of a URL are views into the parsed text, which must outlive them. A missing part has
// null data, an empty one doesn't.
struct url {
    std::string_view scheme;
    std::string_view slashes; // the slashes after the scheme's ':'
    std::string_view user;
    std::string_view password;
    std::string_view host_number; // a host that begins with a digit
    std::string_view host_name;   // a host that doesn't begin with a digit
    std::string_view port;
    std::string_view directory;  // the path through its last '/'
    std::string_view segment;    // the path after its last '/'
    std::string_view fragment;   // the part after '#'
    std::string_view query;      // the part after '?'
    std::string_view parameters; // the part after ';'

    bool parse(std::string_view text); // false for an empty text or a scheme alone

    // Selects the parts to be written. They are written in the order of this list. Separators are
    // added between existing parts.
    enum part : unsigned {
        with_scheme = 0x001,
        with_slashes = 0x002,
        with_user = 0x004,
        with_password = 0x008,
        with_host = 0x010,
        with_port = 0x020,
        with_directory = 0x040,
        with_segment = 0x080,
        with_fragment = 0x100,
        with_query = 0x200,
        with_parameters = 0x400,
    };
    std::string compose(unsigned parts) const;

private:
    void set_authority(std::string_view text);
    void set_path(std::string_view text);
};

} // namespace tarv_os
