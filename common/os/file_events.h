// Requests to files and directories, and their answers. Requests that name a path go to the file
// provider, all others to a file or directory object.
#pragma once

#include "common/lib/packet.h"
#include "common/os/event.h"

namespace tarv_os {

enum class file_result : uint32_t {
    success = 0,
    busy = 1,
    not_found = 2,
    not_mounted = 3,
    not_allowed = 4,
    auth_required = 5,
    out_of_space = 6,
    already_exist = 7,
    invalid_argument = 8,
    is_directory = 9,
    not_supported = 10,
    error = 11,
};
const char* file_result_name(file_result result);
void trace_result(trace_text& out, const event_type& type, file_result result); // "NAME(RESULT)"

// The reason for closing a file or directory.
enum class file_close_reason : uint32_t { user = 0, disk_removed = 1, eject = 2 };
const char* file_close_reason_name(file_close_reason reason);

namespace file_flag {
enum : uint32_t {
    read = 0x1,
    write = 0x2,
    create = 0x4,
    append = 0x8,
    truncate = 0x10,
    overwrite = 0x1000,
};
}

// ---- Files

struct file_event_open {
    static constexpr event_type type{0x2600, "FILE_OPEN"};
    text name;
    uint32_t flags = 0; // bits of file_flag
    uint32_t size = 0;  // expected size of the file, if known
    void trace(trace_text& out) const;
};

struct file_event_open_result {
    static constexpr event_type type{0x2601, "FILE_OPEN_RESULT"};
    file_result result = file_result::success;
    void trace(trace_text& out) const { trace_result(out, type, result); }
};

// Asks a file to close. The file answers with the same event, and also sends it when it closes
// unasked.
struct file_event_close {
    static constexpr event_type type{0x2602, "FILE_CLOSE"};
    file_close_reason reason = file_close_reason::user;
};

struct file_event_read {
    static constexpr event_type type{0x2603, "FILE_READ"};
    uint32_t length = 0;
    void trace(trace_text& out) const;
};

struct file_event_read_result {
    static constexpr event_type type{0x2604, "FILE_READ_RESULT"};
    packet data;
    bool eof = false;
    void trace(trace_text& out) const;
};

struct file_event_write {
    static constexpr event_type type{0x2605, "FILE_WRITE"};
    packet data;
    void trace(trace_text& out) const;
};

struct file_event_write_result {
    static constexpr event_type type{0x2606, "FILE_WRITE_RESULT"};
    file_result result = file_result::success;
    void trace(trace_text& out) const { trace_result(out, type, result); }
};

struct file_event_seek {
    static constexpr event_type type{0x2607, "FILE_SEEK"};
    uint32_t position = 0;
    void trace(trace_text& out) const;
};

struct file_event_seek_result {
    static constexpr event_type type{0x2608, "FILE_SEEK_RESULT"};
    file_result result = file_result::success;
    void trace(trace_text& out) const { trace_result(out, type, result); }
};

struct file_event_fstat {
    static constexpr event_type type{0x2609, "FILE_FSTAT"};
};

struct file_event_fstat_result {
    static constexpr event_type type{0x260a, "FILE_FSTAT_RESULT"};
    file_result result = file_result::success;
    uint32_t size = 0;
    int64_t created = 0; // all times are in seconds since 1970
    int64_t modified = 0;
    void trace(trace_text& out) const { trace_result(out, type, result); }
};

// ---- Directories

struct file_event_opendir {
    static constexpr event_type type{0x260b, "FILE_OPENDIR"};
    text name;
    uint32_t order = 0; // sort order of the entries
};

struct file_event_opendir_result {
    static constexpr event_type type{0x260c, "FILE_OPENDIR_RESULT"};
    file_result result = file_result::success;
    void trace(trace_text& out) const { trace_result(out, type, result); }
};

struct file_event_readdir {
    static constexpr event_type type{0x260d, "FILE_READDIR"};
};

struct file_event_readdir_result {
    static constexpr event_type type{0x260e, "FILE_READDIR_RESULT"};
    text name; // name of the next entry; none after the last entry
    bool directory = false;
    uint32_t size = 0;
    int64_t created = 0;
    int64_t modified = 0;
};

// Asks a directory to close. The directory answers with the same event, and also sends it when it
// closes unasked.
struct file_event_closedir {
    static constexpr event_type type{0x260f, "FILE_CLOSEDIR"};
    file_close_reason reason = file_close_reason::user;
    void trace(trace_text& out) const;
};

// ---- Paths

struct file_event_stat {
    static constexpr event_type type{0x2610, "FILE_STAT"};
    text name;
};

struct file_event_stat_result {
    static constexpr event_type type{0x2611, "FILE_STAT_RESULT"};
    file_result result = file_result::success;
    bool directory = false;
    uint32_t size = 0;
    int64_t created = 0;
    int64_t modified = 0;
    void trace(trace_text& out) const { trace_result(out, type, result); }
};

struct file_event_delete {
    static constexpr event_type type{0x2612, "FILE_DELETE"};
    text name;
};

struct file_event_delete_result {
    static constexpr event_type type{0x2613, "FILE_DELETE_RESULT"};
    file_result result = file_result::success;
    void trace(trace_text& out) const { trace_result(out, type, result); }
};

struct file_event_rename {
    static constexpr event_type type{0x2614, "FILE_RENAME"};
    text from;
    text to;
    uint32_t flags = 0; // file_flag::overwrite or none
};

struct file_event_rename_result {
    static constexpr event_type type{0x2615, "FILE_RENAME_RESULT"};
    file_result result = file_result::success;
    void trace(trace_text& out) const { trace_result(out, type, result); }
};

struct file_event_copy {
    static constexpr event_type type{0x2616, "FILE_COPY"};
    text from;
    text to;
    uint32_t flags = 0; // file_flag::overwrite or none
};

struct file_event_copy_result {
    static constexpr event_type type{0x2617, "FILE_COPY_RESULT"};
    file_result result = file_result::success;
    void trace(trace_text& out) const { trace_result(out, type, result); }
};

struct file_event_mkdir {
    static constexpr event_type type{0x2618, "FILE_MKDIR"};
    text name;
};

struct file_event_mkdir_result {
    static constexpr event_type type{0x2619, "FILE_MKDIR_RESULT"};
    file_result result = file_result::success;
    void trace(trace_text& out) const { trace_result(out, type, result); }
};

struct file_event_rmdir {
    static constexpr event_type type{0x261a, "FILE_RMDIR"};
    text name;
};

struct file_event_rmdir_result {
    static constexpr event_type type{0x261b, "FILE_RMDIR_RESULT"};
    file_result result = file_result::success;
    void trace(trace_text& out) const { trace_result(out, type, result); }
};

} // namespace tarv_os
