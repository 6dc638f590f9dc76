#include "common/protocol/http/http_resource.h"

#include "common/lib/str.h"
#include "common/protocol/http/webdav/dav_path.h"

namespace tarv_os {

static http_resource find_file(http_head& head, const http_settings& settings) {
    if (const httpfile* file = httpfile::find(head.file_name))
        return {file->type, file, file->flags};
    if (head.method != http_method::get || !head.path.starts_with('!'))
        return {};
    settings.http_trace("shellescape");
    head.content_type =
        str::contains(str::url_decode(head.path), "xml_dump") ? "text/xml" : "text/plain";
    return {httpfile_type::cmd};
}

static http_resource find_on_drive(http_head& head, const http_settings& settings) {
    http_resource found{httpfile_type::webdav, nullptr, httpfile_flag::no_domain};
    const http_method method = head.method;
    const bool two_ends = method == http_method::copy || method == http_method::move;
    const auto path = dav_path::of_uri(head.uri);
    const auto destination = two_ends ? dav_path::of_destination(head.destination) : path;
    if (!path || !destination) {
        head.refusal = http_code::bad_request;
        return found;
    }
    const bool locks = method == http_method::lock || method == http_method::unlock;
    const bool writes = two_ends || locks || method == http_method::post ||
                        method == http_method::put || method == http_method::del ||
                        method == http_method::mkcol;
    const auto is_public = [&](const dav_path& each) {
        return settings.public_paths.grants(
            each.resource, writes ? path_right::write : path_right::read, settings.servlet_trace);
    };
    if (!is_public(*path) || (two_ends && !is_public(*destination)))
        return found;
    found.access_flags = httpfile_flag::is_public;
    settings.servlet_trace("webdav: nopwd");
    return found;
}

http_resource http_resource::find(http_head& head, const http_settings& settings) {
    return head.method == http_method::propfind || dav_path::is_on_drive(head.uri)
               ? find_on_drive(head, settings)
               : find_file(head, settings);
}

} // namespace tarv_os
