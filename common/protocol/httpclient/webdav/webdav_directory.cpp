#include "common/protocol/httpclient/webdav/webdav_handle.h"

#include <map>

namespace tarv_os {

// Fetches the whole listing at the first read, because it must be sorted.
class webdav_directory final : public webdav_handle {
public:
    MEM_CLASS(webdav_directory, "webdav_directory")

    webdav_directory(owning_list<webdav_handle>& owner, const char* name, webdav_traces traces)
        : webdav_handle(owner, name, "webdav_directory", "WEBDAV_DIR_HTTP", traces) {}

private:
    enum class state : uint8_t { closed, opening, open, listing, listed };
    struct entry : file_event_readdir_result {
        MEM_CLASS(entry, "webdav_dir_entry")
    };

    bool is_busy() const override { return state_ == state::opening || state_ == state::listing; }

    void serial_event(serial*, event& e) override {
        using d = webdav_directory;
        dispatch<&d::on_opendir, &d::on_readdir, &d::on_closedir>(*this, e);
    }

    void on_opendir(file_event_opendir& e) {
        traces.own("webdav_directory::opendir(%s) ...", e.name.view());
        if (state_ != state::closed)
            return send_bound(file_event_opendir_result{file_result::busy});
        url_ = as_folder(e.name);
        if (url_.empty())
            return send_bound(file_event_opendir_result{file_result::error});
        order_ = e.order;
        entries_.clear();
        open_result_ = file_result::error;
        state_ = state::opening;
        propfind(url_, 0);
    }

    void on_readdir(file_event_readdir&) {
        traces.own("webdav_directory::readdir(%s) ...", url_);
        ++waiting_;
        serve_readers();
    }

    void on_closedir(file_event_closedir& e) {
        traces.own("webdav_directory::closedir() ...");
        abandon();
        state_ = state::closed;
        unread_.clear();
        waiting_ = 0;
        send_bound(std::move(e));
    }

    void serve_readers() {
        if (waiting_ && state_ == state::open) {
            state_ = state::listing;
            propfind(url_, 1);
        }
        for (; waiting_ && !is_busy(); --waiting_) {
            reply(unread_.empty() ? file_event_readdir_result{} : *unread_.back());
            if (!unread_.empty())
                unread_.pop_back();
        }
    }

    bool accept_status(int status) override {
        if (status != 207)
            finish(result_of(status,
                             {{401, file_result::auth_required}, {404, file_result::not_found}}));
        return status == 207;
    }

    void response_ended(outcome how) override {
        finish(how == outcome::complete ? open_result_ : file_result::error);
    }

    void finish(file_result result) {
        if (state_ == state::opening) {
            state_ = result == file_result::success ? state::open : state::closed;
            reply(file_event_opendir_result{result});
        } else if (result != file_result::success) { // a partial listing would look complete
            state_ = state::closed;
            waiting_ = 0;
            return reply(file_event_closedir{.reason = file_close_reason::disk_removed});
        } else {
            state_ = state::listed;
            for (const auto& [name, each] : entries_)
                unread_.push_back(each.get());
            std::ranges::stable_sort(unread_, {}, [&](const auto* each) { return rank(*each); });
            if (order_ != by_name_backwards)
                std::ranges::reverse(unread_);
        }
        serve_readers();
    }

    // Sort orders; all others are by name.
    enum : uint32_t {
        oldest_first = 2,
        also_oldest_first,
        by_name_backwards,
        largest_first,
        newest_first,
    };

    int64_t rank(const file_event_readdir_result& each) const { // equal ranks are sorted by name
        switch (order_) {
        case oldest_first:
        case also_oldest_first:
            return each.created;
        case largest_first:
            return -int64_t{each.size};
        case newest_first:
            return -each.created;
        default:
            return 0;
        }
    }

    void put_entry(webdav_entry found) override {
        traces.own("webdav_directory::put_entry(%s) %s ...", found.href,
                   found.collection ? "directory" : "file");
        if (state_ == state::opening) {
            open_result_ = found.collection ? file_result::success : file_result::not_found;
            return;
        }
        const std::string name = name_in(found.href);
        if (name.empty())
            return;
        std::unique_ptr<entry>& place = entries_[name];
        if (place)
            return debug::printf("webdav_directory::put_entry(%s) %s already exists", found.href,
                                 name);
        place = std::make_unique<entry>(
            entry{{name, found.collection, found.size, found.created, found.modified}});
    }

    // The name within this directory; empty for the directory itself. Servers send the whole URL or
    // just its path.
    std::string name_in(const std::string& href) const {
        const size_t scheme = url_.find("://");
        const size_t slash = url_.find('/', scheme == url_.npos ? 0 : scheme + 3);
        const std::string path = slash == url_.npos ? "/" : url_.substr(slash);
        for (const std::string& base : {url_, path}) {
            if (href.starts_with(base))
                return href.substr(base.size());
            if (href + '/' == base)
                return {};
        }
        return href;
    }

    state state_ = state::closed;
    std::string url_; // URL of the directory, which ends in "/"
    uint32_t order_ = 0;
    file_result open_result_ = file_result::error;
    std::map<std::string, std::unique_ptr<entry>> entries_;
    // Entries not returned yet, in reverse order.
    std::vector<const file_event_readdir_result*> unread_;
    unsigned waiting_ = 0; // number of pending reads
};

std::unique_ptr<webdav_handle> make_webdav_directory(owning_list<webdav_handle>& owner,
                                                     const char* name, webdav_traces traces) {
    return std::make_unique<webdav_directory>(owner, name, traces);
}

} // namespace tarv_os
