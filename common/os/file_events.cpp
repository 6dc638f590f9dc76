#include "common/os/file_events.h"

#include "common/lib/format.h"

namespace tarv_os {

const char* file_result_name(file_result result) {
    switch (result) {
    case file_result::success:
        return "SUCCESS";
    case file_result::busy:
        return "BUSY";
    case file_result::not_found:
        return "NOT FOUND";
    case file_result::not_mounted:
        return "NOT MOUNTED";
    case file_result::not_allowed:
        return "NOT ALLOWED";
    case file_result::auth_required:
        return "AUTHENTICATION REQUIRED";
    case file_result::out_of_space:
        return "OUT OF SPACE";
    case file_result::already_exist:
        return "ALREADY EXIST";
    case file_result::invalid_argument:
        return "INVALID ARGUMENT";
    case file_result::is_directory:
        return "IS DIRECTORY";
    case file_result::not_supported:
        return "NOT SUPPORTED";
    case file_result::error:
        return "ERROR";
    }
    return "?";
}

const char* file_close_reason_name(file_close_reason reason) {
    switch (reason) {
    case file_close_reason::user:
        return "USER";
    case file_close_reason::disk_removed:
        return "DISK REMOVED";
    case file_close_reason::eject:
        return "EJECT";
    }
    return "?";
}

void trace_result(trace_text& out, const event_type& type, file_result result) {
    out.print("%s(%s)", type.name, file_result_name(result));
}

void file_event_open::trace(trace_text& out) const {
    out.print("FILE_OPEN(%s%s%s%s%s)", flags & file_flag::read ? "R" : "",
              flags & file_flag::write ? "W" : "", flags & file_flag::create ? "C" : "",
              flags & file_flag::append ? "A" : "", flags & file_flag::truncate ? "T" : "");
}

void file_event_read::trace(trace_text& out) const {
    out.print("FILE_READ(%u)", length);
}

void file_event_read_result::trace(trace_text& out) const {
    out.print("FILE_READ_RESULT(%u%s)", data.length(), eof ? ",EOF" : "");
}

void file_event_write::trace(trace_text& out) const {
    out.print("FILE_WRITE(%u)", data.length());
}

void file_event_seek::trace(trace_text& out) const {
    out.print("FILE_SEEK(%u)", position);
}

void file_event_closedir::trace(trace_text& out) const {
    out.print("FILE_CLOSEDIR(%s)", file_close_reason_name(reason));
}

} // namespace tarv_os
