// Reads or writes a file on the device's own drives, which a URL names as /drive/CF0/NAME. A read
// reports status 200 and the data; a write reports 100 when data may be sent, and 201 at the end. A
// failure to open is reported as 404, to write as 401, and of the drive as 500.
#pragma once

#include "common/os/file_events.h"
#include "common/os/services.h"
#include "common/protocol/httpclient/httpclient_i.h"

namespace tarv_os {

class file_get final : public url_get {
public:
    MEM_CLASS(file_get, "file_get")

    file_get(httpclient_i& instance, url_context context, file_provider& drive,
             httpclient_event_request request, std::string_view path);

    void send_data(packet data) override;
    void recv_next() override;
    void close() override;

private:
    // The state `busy` means that a read or write is pending.
    enum class state : uint8_t { opening, ready, busy, failed, closing };

    void serial_event(serial* sender, event& e) override;
    void on_open(file_event_open_result& e);
    void on_fstat(file_event_fstat_result& e);
    void on_seek(file_event_seek_result& e);
    void on_read(file_event_read_result& e);
    void on_write(file_event_write_result& e);
    void on_close(file_event_close& e);
    void go_on(const char* why_it_closes = "close file (close pending in file_open_result)");
    void fail();

    const serial_ptr<file_provider> drive_;
    serial_ref file_;
    const bool reads_;
    uint32_t offset_ = 0;
    uint32_t size_ = 0;
    packet unwritten_;
    state state_ = state::opening;
    bool close_pending_ = false;
    bool failed_ = false;
};

} // namespace tarv_os
