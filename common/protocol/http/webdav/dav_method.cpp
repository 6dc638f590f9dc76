#include "common/protocol/http/webdav/dav_method.h"

namespace tarv_os {

void dav_method::handle_body(packet piece) {
    body.join(piece.copy_head(body_limit - body.length()));
    if (has_whole_body)
        body_complete();
    else
        backend.ask_for_body();
}

void dav_method::open_file(uint32_t flags) {
    if (!file.open(request, flags))
        answer.send_error();
}

void dav_method::open_directory() {
    if (!directory.open(request, backend.sort_order(), backend.tracing))
        answer.send_error();
}

void dav_method::answer_failure(file_result result, statuses known) {
    for (const auto& [each, status] : known)
        if (each == result)
            return answer.send(status);
    answer.send_error(result);
}

std::unique_ptr<dav_method> make_dav_method(webdav_backend& backend) {
    using enum http_method;
    constexpr std::pair<http_method, decltype(&make_dav_get)> methods[] = {
        {get, make_dav_get},    {put, make_dav_put},           {head, make_dav_head},
        {del, make_dav_delete}, {mkcol, make_dav_mkcol},       {copy, make_dav_copy},
        {move, make_dav_copy},  {propfind, make_dav_propfind}, {proppatch, make_dav_propfind},
        {lock, make_dav_lock},  {unlock, make_dav_unlock}};
    for (const auto& [method, make] : methods)
        if (method == backend.request().head.method)
            return make(backend);
    return nullptr;
}

} // namespace tarv_os
