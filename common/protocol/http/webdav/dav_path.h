// What a WebDAV request names. It is decoded once, so that rights, locks and the file are those of
// one and the same path.
#pragma once

#include "common/os/serial_ptr.h"
#include "common/os/services.h"

#include <optional>

namespace tarv_os {

// Where a resource is kept.
struct dav_place {
    serial_ptr<file_provider> provider; // null when no drive has it
    std::string path;                   // as the provider knows it
};

struct dav_path {
    std::string resource; // "/DRIVE/CF0/a b.txt", in UTF-8

    static bool is_on_drive(std::string_view uri);
    // None for what could leave its folder, or is too long.
    static std::optional<dav_path> of_uri(std::string_view uri);
    static std::optional<dav_path> of_destination(std::string_view url);

    dav_place locate() const;
    dav_path child(std::string_view name) const; // for "" the resource itself, with a final "/"
    std::string href() const;
    // Equal for all ways to write it: drives don't tell capitals from small letters.
    std::u32string key() const;
};

const char* dav_content_type(std::string_view name); // by its extension

} // namespace tarv_os
