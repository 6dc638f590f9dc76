// The files and directories of the WebDAV client.
#pragma once

#include "common/lib/list.h"
#include "common/os/retire.h"
#include "common/protocol/httpclient/webdav/webdav_requester.h"

namespace tarv_os {

// Common base of open files and directories. The WebDAV client owns them. After the user's
// SERIAL_CLOSE, a handle lives until its operation has ended.
class webdav_handle : public serial,
                      public list_element,
                      public retirable,
                      protected webdav_requester {
public:
    ~webdav_handle() override { traces.own("%s::~%s() ...", class_name, class_name); }
    void try_delete();

protected:
    webdav_handle(owning_list<webdav_handle>& owner, const char* name, const char* class_name,
                  const char* client_name, webdav_traces traces)
        : serial(name), webdav_requester(class_name, client_name, traces), owner_(owner) {}

    virtual bool is_busy() const = 0;
    void reply(event result); // ends an operation, and sends its result to the user

private:
    owning_list<webdav_handle>& owner_;
    bool alive_ = true;
};

inline void webdav_handle::try_delete() {
    traces.own("%s::try_delete() ...", class_name);
    alive_ = false;
    if (is_busy())
        return traces.own("%s::try_delete() Postpone deletion ...", class_name);
    retire(owner_.remove(*this));
}

inline void webdav_handle::reply(event result) {
    send_bound(std::move(result));
    if (!alive_)
        try_delete();
}

std::unique_ptr<webdav_handle> make_webdav_file(owning_list<webdav_handle>& owner, const char* name,
                                                webdav_traces traces);
std::unique_ptr<webdav_handle> make_webdav_directory(owning_list<webdav_handle>& owner,
                                                     const char* name, webdav_traces traces);

} // namespace tarv_os
