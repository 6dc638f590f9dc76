// The path that a WebDAV request names. It is decoded only once, so that access rights, locks and
// file access all apply to the same path.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/os/services.h"

#include <optional>

namespace tarv_os {

// The drive and the path of a resource.
struct dav_place {
    serial_ptr<file_provider> provider; // null if the path is on no drive
    std::string path;                   // path within the provider
};

struct dav_path {
    std::string resource; // "/DRIVE/CF0/a b.txt", in UTF-8

    static bool is_on_drive(std::string_view uri);
    // Decodes the path of a URI. Returns null if the path could leave its folder, or is too long.
    static std::optional<dav_path> of_uri(std::string_view uri);
    static std::optional<dav_path> of_destination(std::string_view url);

    dav_place locate() const;
    // For the name "", the resource itself with a "/" at the end.
    dav_path child(std::string_view name) const;
    std::string href() const;
    // Returns a key that is equal for all spellings of a path, because drives are case-insensitive.
    std::u32string key() const;
};

const char* dav_content_type(std::string_view name); // MIME type by the name's extension

} // namespace tarv_os
