// The file of a fax call.
#pragma once

#include "common/media/fax/fax_document.h"
#include "common/os/file_events.h"
#include "common/os/services.h"

#include <functional>

namespace tarv_os {

enum class fax_direction : uint8_t { unknown, incoming, outgoing };

// Reads ahead, and buffers data to be written, because a fax can't wait for the file. Owns the file
// until it is closed.
class fax_file {
public:
    // After an error, the file closes, and `failed` is called with a URL that describes the error
    // (see fax_error_url).
    fax_file(serial& channel, file_provider& provider, std::function<void(std::string)> failed)
        : channel_(channel), provider_(provider), failed_(std::move(failed)) {}

    void open(const std::string& name, fax_direction direction);
    bool exists() const { return file_; }
    bool file_event(const serial* sender, event& e); // false for events from other objects

    fax_document::piece read();
    void write(byte_view data);
    void flush();
    void close(); // first writes all remaining data

private:
    enum class state : uint8_t { busy, idle, closing };

    void on_open_result(file_event_open_result& e);
    void on_read_result(file_event_read_result& e);
    void on_write_result(file_event_write_result& e);
    void on_close(file_event_close& e);
    void continue_work();
    void ask(event request);
    void fail(std::string url);

    serial& channel_;
    file_provider& provider_;
    const std::function<void(std::string)> failed_;
    serial* file_ = nullptr;
    fax_direction direction_ = fax_direction::unknown;
    state state_ = state::idle;
    bool close_wanted_ = false;

    packet read_;
    bool read_wanted_ = false;
    bool has_read_ = false; // some data was read
    bool at_end_ = false;
    packet unwritten_;
    bool flush_wanted_ = false;
};

} // namespace tarv_os
