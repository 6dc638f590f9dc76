#include "common/lib/date.h"
#include "common/os/kernel.h"
#include "common/protocol/http/byte_range.h"
#include "common/protocol/http/servlet.h"

namespace tarv_os {

// Sends its file, or a range of it, piece by piece, as fast as the connection accepts it.
class servlet_static final : public servlet {
public:
    MEM_CLASS(servlet_static, "servlet_static")
    using servlet::servlet;

private:
    static constexpr size_t piece_size = 2048;

    void login_ok() override {
        const auto asked = byte_range::read(context.head.range);
        if (!asked)
            return send_result();
        const auto range = asked->within(static_cast<uint32_t>(content.size()));
        if (!range)
            return context.send(packet("HTTP/1.1 416 Requested Range Not Satisfiable\r\n"
                                       "Content-Length: 0\r\n\r\n"),
                                {}, piece::last);
        rest_ = content.substr(range->first, range->length());
        const std::string header = lib_string(
            "HTTP/1.1 206 Partial Content\r\nDate: %s\r\n%s\r\nContent-Range: bytes %u-%u/%u\r\n"
            "Content-Length: %u\r\nContent-Type: %s\r\n\r\n",
            date_text(kernel::get_date()), http_cache_field(context.access_flags), range->first,
            range->last, content.size(), range->length(), context.head.content_type);
        ranged_ = true;
        send_piece(packet(header));
    }

    void send_result() override { send_piece({}); }

    void send_piece(packet header) {
        packet bytes(rest_.substr(0, piece_size));
        rest_.remove_prefix(bytes.length());
        if (ranged_)
            context.send(std::move(header), std::move(bytes), last_if(rest_.empty()));
        else
            context.send_response(std::move(bytes), last_if(rest_.empty()));
    }

    std::string_view rest_ = content;
    bool ranged_ = false;
};

static const servlet_kind_of<servlet_static> static_kind(httpfile_type::static_file,
                                                         {http_method::get, http_method::put,
                                                          http_method::head});

} // namespace tarv_os
