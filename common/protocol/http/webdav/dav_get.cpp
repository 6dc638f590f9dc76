#include "common/os/module.h"
#include "common/protocol/http/byte_range.h"
#include "common/protocol/http/webdav/dav_listing.h"
#include "common/protocol/http/webdav/dav_method.h"

namespace tarv_os {

namespace {

// Sends a file or a range of it, one read at a time; for a folder its listing.
class dav_get final : public dav_method {
public:
    using dav_method::dav_method;

private:
    using transfer = dav_file::transfer;
    static constexpr uint32_t read_size = 4096;

    void start() override {
        if (range_)
            trace("webdav_backend::set_range(%s.%u) %u-%u(%u)", backend.name(), backend.level(),
                  range_->first, range_->last, range_->length());
        trace("webdav_backend::do_get() resource_orig=%s ...", request.head.uri);
        if (!request.place.provider)
            backend.send_to_self({.complete = true});
        else if (file.exists())
            go_to_start();
        else
            open_file(file_flag::read);
    }

    bool file_event(event& e) override {
        using g = dav_get;
        return dispatch<&g::on_open, &g::on_fstat, &g::on_seek, &g::on_read, &g::on_opendir,
                        &g::on_entry>(*this, e);
    }

    // ---- Files

    void on_open(file_event_open_result& e) {
        if (e.result == file_result::success)
            return file.send(file_event_fstat{});
        if (e.result != file_result::is_directory)
            return give_up(e.result, {not_found});
        open_directory();
        file.close();
    }

    void on_fstat(file_event_fstat_result& e) {
        if (e.result != file_result::success)
            return give_up(e.result);
        file.size = e.size;
        go_to_start();
    }

    void go_to_start() {
        if (range_ && !(range_ = range_->within(file.size))) {
            answer.send("416 Requested Range Not Satisfiable",
                        lib_string("Content-Range: */%u\r\n", file.size));
            return file.close();
        }
        if (first() == file.position)
            begin_file();
        else
            file.send(file_event_seek{first()});
    }

    void on_seek(file_event_seek_result& e) {
        if (e.result == file_result::invalid_argument && !file.position)
            range_.reset(); // a server may send the whole file instead (RFC 2616, 14.35.2)
        else if (e.result != file_result::success)
            return give_up(e.result);
        file.position = first();
        begin_file();
    }

    void begin_file() {
        remaining_ = range_ ? range_->length() : file.size;
        if (range_)
            answer.begin("206 Partial Content", answer.content_fields("application/octet-stream"),
                         remaining_,
                         lib_string("Content-Range: bytes %u-%u/%u\r\n", range_->first,
                                    range_->last, file.size));
        else
            answer.begin("200 OK", answer.content_fields(dav_content_type(request.place.path)),
                         remaining_);
        remaining_ ? read() : file.close();
    }

    void read() {
        file.enter(transfer::busy);
        file.send(file_event_read{range_ ? std::min(read_size, remaining_) : read_size});
    }

    void on_read(file_event_read_result& e) {
        file.position += e.data.length();
        packet bytes = e.data.copy_head(static_cast<int>(std::min(read_size, remaining_)));
        remaining_ -= bytes.length();
        file.enter(e.eof || !remaining_ ? transfer::idle : transfer::waiting);
        answer.send_piece(std::move(bytes), last_if(!remaining_));
        if (e.eof && remaining_) // the file is shorter than announced
            answer.send_error();
        if (e.eof || (!remaining_ && !range_))
            file.close();
    }

    void piece_sent() override {
        if (file.state() == transfer::waiting && file.is_open())
            read();
    }

    void give_up(file_result result, statuses known = {}) {
        file.close();
        answer_failure(result, known);
    }

    uint32_t first() const { return range_ ? range_->first : 0; }

    // ---- Folders

    void body_complete() override { // for the root folder, answers with a list of the drives
        std::string page = listing_.head();
        if (modman::find("CF0"))
            page +=
                listing_.row({.name = "CF0", .directory = true, .modified = kernel::get_date()});
        answer.send_whole("200 OK", answer.content_fields("text/html"),
                          packet(page + listing_.foot));
    }

    void on_opendir(file_event_opendir_result& e) {
        if (e.result != file_result::success) {
            directory.close();
            return answer.send_error(e.result);
        }
        answer.begin("200 OK", answer.content_fields("text/html"), std::nullopt);
        answer.send_piece(packet(listing_.head()), piece::more);
        directory.send(file_event_readdir{});
    }

    void on_entry(dav_entry& entry) {
        if (!entry.name) {
            directory.close();
            return answer.send_piece(packet(listing_.foot), piece::last);
        }
        directory.send(file_event_readdir{});
        answer.send_piece(packet(listing_.row(entry)), piece::more);
    }

    std::optional<byte_range> range_ = byte_range::read(request.head.range);
    uint32_t remaining_ = 0; // bytes of the answer still to be sent
    const dav_listing listing_{request.path, request.head.query.find("gallery") != nullptr};
};

} // namespace

std::unique_ptr<dav_method> make_dav_get(webdav_backend& backend) {
    return std::make_unique<dav_get>(backend);
}

} // namespace tarv_os
