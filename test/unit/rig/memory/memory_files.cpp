#include "test/unit/rig/memory/memory_files.h"

#include "common/lib/format.h"
#include "common/os/timer.h"

#include <deque>

namespace tarv_os {

static module_of<memory_files> memory_files_kind("test_memory_files");

// An open file or directory.
class memory_files::handle final : public serial {
public:
    handle(memory_files& drive, const char* name) : serial(name), drive_(drive) {}

    std::optional<std::string> file; // path of the open file

private:
    void serial_event(serial*, event& e) override {
        if (e.is<file_event_close, file_event_closedir>()) {
            file.reset();
            return send_bound(std::move(e));
        }
        dispatch<&handle::on_open, &handle::on_opendir, &handle::on_readdir>(*this, e);
        if (file)
            dispatch<&handle::on_read, &handle::on_write, &handle::on_seek, &handle::on_fstat>(
                *this, e, drive_.files[*file]);
    }

    void on_open(file_event_open& e) {
        const std::string path = drive_.path_of(e.name);
        if (drive_.folders.contains(path))
            return send_bound(file_event_open_result{file_result::is_directory});
        if (!drive_.files.contains(path) &&
            !(e.flags & file_flag::create && drive_.has_parent(path)))
            return send_bound(file_event_open_result{file_result::not_found});
        std::string& content = drive_.files[path];
        if (e.flags & file_flag::truncate)
            content.clear();
        position_ = e.flags & file_flag::append ? content.size() : 0;
        file = path;
        send_bound(file_event_open_result{});
    }
    void on_read(file_event_read& e, std::string& content) {
        const std::string piece = content.substr(std::min(position_, content.size()), e.length);
        position_ += piece.size();
        send_bound(file_event_read_result{packet(piece), position_ >= content.size()});
    }
    void on_write(file_event_write& e, std::string& content) {
        const std::string piece = e.data.str();
        if (position_ + piece.size() > drive_.largest_file)
            return send_bound(file_event_write_result{file_result::out_of_space});
        content.replace(std::min(position_, content.size()), piece.size(), piece);
        position_ += piece.size();
        if (drive_.ticks_to_write)
            return writing_.start(drive_.ticks_to_write);
        send_bound(file_event_write_result{});
    }
    void serial_timeout(context_t) override { send_bound(file_event_write_result{}); }
    void on_seek(file_event_seek& e, std::string& content) {
        if (e.position > content.size())
            return send_bound(file_event_seek_result{file_result::invalid_argument});
        position_ = e.position;
        send_bound(file_event_seek_result{});
    }
    void on_fstat(file_event_fstat&, std::string& content) {
        send_bound(file_event_fstat_result{
            .size = static_cast<uint32_t>(content.size()), .created = date, .modified = date});
    }

    void on_opendir(file_event_opendir& e) {
        drive_.order = e.order;
        const std::string folder = drive_.path_of(e.name);
        if (!drive_.folders.contains(folder))
            return send_bound(file_event_opendir_result{file_result::not_found});
        const auto add = [&](const std::string& path, bool directory, size_t size) {
            if (path.starts_with(folder) && path.rfind('/') == folder.size())
                entries_.push_back({path.substr(folder.size() + 1), directory,
                                    static_cast<uint32_t>(size), date, date});
        };
        for (const std::string& path : drive_.folders)
            add(path, true, 0);
        for (const auto& [path, content] : drive_.files)
            add(path, false, content.size());
        send_bound(file_event_opendir_result{});
    }
    void on_readdir(file_event_readdir&) {
        if (entries_.empty())
            return send_bound(file_event_readdir_result{});
        send_bound(std::move(entries_.front()));
        entries_.pop_front();
    }

    memory_files& drive_;
    size_t position_ = 0;
    p_timer writing_{*this};
    std::deque<file_event_readdir_result> entries_;
};

std::unique_ptr<memory_files> memory_files::start(const char* instance_name) {
    modman::start_cmdline(lib_string("test_memory_files %s", instance_name).c_str());
    return std::unique_ptr<memory_files>(
        &dynamic_cast<memory_files&>(*modman::find(instance_name)));
}

memory_files::memory_files(arguments args) : file_provider("FILES"), module_entity(args[0]) {}
memory_files::~memory_files() = default;

serial* memory_files::create_file(serial& user, context_t context, const char* name, bool) {
    auto made = std::make_unique<handle>(*this, name);
    made->bind(user, context);
    const serial* key = made.get();
    return handles_.emplace(key, std::move(made)).first->second.get();
}

serial* memory_files::create_directory(serial& user, context_t context, const char* name, bool) {
    return create_file(user, context, name, false);
}

void memory_files::eject() {
    for (const auto& [key, each] : handles_)
        if (std::exchange(each->file, {}))
            each->send_bound(file_event_close{file_close_reason::eject});
}

std::string memory_files::path_of(const text& name) {
    std::string path = asked.emplace_back(name);
    if (path.ends_with('/'))
        path.pop_back();
    return path;
}

bool memory_files::has_parent(const std::string& path) const {
    return folders.contains(path.substr(0, path.rfind('/')));
}

bool memory_files::has_files(const std::string& folder) const {
    const auto inside = files.lower_bound(folder + "/");
    return inside != files.end() && inside->first.starts_with(folder + "/");
}

file_result memory_files::make_folder(const std::string& path) {
    if (!has_parent(path))
        return file_result::not_found;
    const bool made = !files.contains(path) && folders.insert(path).second;
    return made ? file_result::success : file_result::already_exist;
}

file_result memory_files::copy(const std::string& from, const std::string& to, uint32_t flags) {
    if (folders.contains(from))
        return has_files(from) ? file_result::not_supported : make_folder(to);
    if (!files.contains(from) || !has_parent(to))
        return file_result::not_found;
    if (folders.contains(to) || (files.contains(to) && !(flags & file_flag::overwrite)))
        return file_result::already_exist;
    files[to] = files[from];
    return file_result::success;
}

file_result memory_files::remove(const std::string& path) {
    if (folders.contains(path))
        return file_result::is_directory;
    if (std::ranges::any_of(handles_, [&](const auto& each) { return each.second->file == path; }))
        return file_result::busy;
    return files.erase(path) ? file_result::success : file_result::not_found;
}

void memory_files::serial_event(serial* sender, event& e) {
    const auto answer = [&](event result) { send(serial_ref(sender), std::move(result)); };
    if (const auto* close = e.as<serial_event_close>()) {
        handles_.erase(close->closing);
    } else if (const auto* stat = e.as<file_event_stat>()) {
        const std::string path = path_of(stat->name);
        const auto file = files.find(path);
        const bool is_file = file != files.end();
        if (!is_file && !folders.contains(path))
            return answer(file_event_stat_result{file_result::not_found});
        answer(file_event_stat_result{file_result::success, !is_file,
                                      static_cast<uint32_t>(is_file ? file->second.size() : 0),
                                      date, date});
    } else if (const auto* del = e.as<file_event_delete>()) {
        answer(file_event_delete_result{remove(path_of(del->name))});
    } else if (const auto* dup = e.as<file_event_copy>()) {
        const std::string from = path_of(dup->from);
        answer(file_event_copy_result{copy(from, path_of(dup->to), dup->flags)});
    } else if (const auto* rename = e.as<file_event_rename>()) {
        const std::string from = path_of(rename->from), to = path_of(rename->to);
        const file_result copied = copy(from, to, rename->flags);
        if (copied == file_result::success && from != to) {
            files.erase(from);
            folders.erase(from);
        }
        answer(file_event_rename_result{copied});
    } else if (const auto* mkdir = e.as<file_event_mkdir>()) {
        answer(file_event_mkdir_result{make_folder(path_of(mkdir->name))});
    } else if (const auto* rmdir = e.as<file_event_rmdir>()) {
        const std::string path = path_of(rmdir->name);
        if (has_files(path))
            return answer(file_event_rmdir_result{file_result::not_allowed});
        answer(file_event_rmdir_result{folders.erase(path) ? file_result::success
                                                           : file_result::not_found});
    }
}

} // namespace tarv_os
