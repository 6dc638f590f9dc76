// A drive in memory, for tests of modules that read and write files.
//
//     const auto drive = memory_files::start("CF0");
//     drive->files["/hello.txt"] = "Hello";
#pragma once

#include "common/os/file_events.h"
#include "common/os/module.h"
#include "common/os/services.h"

#include <map>
#include <set>

namespace tarv_os {

// A file system in memory. Paths begin with "/" and are case-sensitive. An open file can't be
// deleted. A folder can be copied or renamed only while it is empty.
class memory_files final : public file_provider, public module_entity {
public:
    static constexpr int64_t date = 1000000000; // all files and folders have this date

    static std::unique_ptr<memory_files> start(const char* instance_name);
    explicit memory_files(arguments args);
    ~memory_files() override;

    std::map<std::string, std::string> files;
    std::set<std::string> folders{""}; // paths of all folders, without a final "/"
    size_t largest_file = SIZE_MAX;    // a write beyond this size fails for lack of space
    uint32_t ticks_to_write = 0;       // time needed to write one piece
    std::vector<std::string> asked;    // every path that a module has passed to this drive
    uint32_t order = 0;                // sort order requested for the last folder; it isn't applied

    size_t handle_count() const { return handles_.size(); }
    void eject(); // closes all open files and folders

    serial* get_serial() override { return this; }
    serial* create_file(serial& user, context_t context, const char* name, bool trace) override;
    serial* create_directory(serial& user, context_t context, const char* name,
                             bool trace) override;

private:
    class handle;
    void serial_event(serial* sender, event& e) override;
    std::string path_of(const text& name);
    bool has_parent(const std::string& path) const;
    bool has_files(const std::string& folder) const;
    file_result make_folder(const std::string& path);
    file_result copy(const std::string& from, const std::string& to, uint32_t flags);
    file_result remove(const std::string& path);

    std::map<const serial*, std::unique_ptr<handle>> handles_;
};

} // namespace tarv_os
