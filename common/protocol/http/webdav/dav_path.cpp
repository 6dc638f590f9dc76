#include "common/protocol/http/webdav/dav_path.h"

#include "common/lib/str.h"
#include "common/lib/url.h"
#include "common/os/module.h"

namespace tarv_os {

constexpr size_t max_dav_path = 1023;
constexpr size_t max_dav_destination = 179;
constexpr char remote_drive[] = "WEBDAV0";
constexpr char remote_drive_url[] = "http://192.0.2.1/webdav";

bool dav_path::is_on_drive(std::string_view uri) {
    return str::after_prefix(uri, "/DRIVE").has_value();
}

static std::string_view below_drive(std::string_view resource) {
    return str::after_prefix(resource, "/DRIVE").value_or(resource);
}

// True if the path has a segment "." or "..". Some drives accept a backslash as a separator, and
// drives that are accessed by URL end a path at "?".
static bool has_dot_segment(std::string_view path) {
    while (!path.empty())
        if (const std::string_view segment = str::take_until(path, "/\\?");
            segment == "." || segment == "..")
            return true;
    return false;
}

std::optional<dav_path> dav_path::of_uri(std::string_view uri) {
    std::string path = uri.empty() ? "/" : str::percent_decode(uri);
    const auto doubled = [](char a, char b) { return a == '/' && b == '/'; };
    path.erase(std::unique(path.begin(), path.end(), doubled), path.end());
    if (path.size() > max_dav_path || std::ranges::any_of(path, str::is_control) ||
        has_dot_segment(path))
        return {};
    return dav_path{str::as_utf8(path)};
}

std::optional<dav_path> dav_path::of_destination(std::string_view text) {
    url parts;
    if (text.size() > max_dav_destination || !parts.parse(text))
        return {};
    return of_uri(parts.compose(url::with_directory | url::with_segment));
}

dav_place dav_path::locate() const {
    const std::string_view rest = below_drive(resource);
    if (!rest.starts_with('/'))
        return {.path = rest.empty() ? "/" : std::string(rest)};
    const std::string drive = str::to_upper(rest.substr(1, rest.find('/', 1) - 1));
    auto* provider = modman::find_interface<file_provider>(drive.c_str());
    if (!provider)
        return {.path = std::string(rest)};
    const std::string path(rest.substr(1 + drive.size()));
    return {provider, drive == remote_drive ? remote_drive_url + path : path};
}

dav_path dav_path::child(std::string_view name) const {
    return {lib_string("%s%s%s", resource, resource.ends_with('/') ? "" : "/", name)};
}

std::string dav_path::href() const {
    return str::percent_escape(resource, [](char c) {
        return !str::is_alnum(c) && !str::contains("/_-.", {&c, 1});
    });
}

std::u32string dav_path::key() const {
    std::u32string key;
    for (std::string_view rest = str::trim(below_drive(resource), "/\\"); !rest.empty();)
        key += str::utf8_next(rest);
    std::ranges::replace(key, U'\\', U'/');
    return key;
}

const char* dav_content_type(std::string_view name) {
    constexpr std::pair<const char*, const char*> types[] = {
        {".txt", "text/plain"},      {".htm", "text/html"},      {".html", "text/html"},
        {".css", "text/css"},        {".xml", "text/xml"},       {".xsl", "text/xsl"},
        {".jpe", "image/jpeg"},      {".jpg", "image/jpeg"},     {".jpeg", "image/jpeg"},
        {".gif", "image/gif"},       {".png", "image/png"},      {".bmp", "image/bmp"},
        {".zip", "application/zip"}, {".pdf", "application/pdf"}};
    const std::string_view extension = name.substr(std::min(name.rfind('.'), name.size()));
    for (const auto& [known, type] : types)
        if (str::equal_nocase(extension, known))
            return type;
    return "application/octet-stream";
}

} // namespace tarv_os
