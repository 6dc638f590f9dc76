// A request for a notification when a mobile phone can be called again.
#pragma once

#include "common/os/retire.h"

namespace tarv_os {

class pbx_cc_info {
public:
    virtual void cc_changed() = 0; // the network has answered the request

protected:
    ~pbx_cc_info() = default;
};

class pbx_cc_request : public retirable {
public:
    enum class answer : uint8_t { none, accepted, possible };

    answer answered() const { return answer_; } // the answer of the mobile's network
    virtual void withdraw() = 0;                // cancels the request; no notification follows

protected:
    void report(pbx_cc_info& info, answer now) {
        answer_ = now;
        info.cc_changed();
    }

private:
    answer answer_ = answer::none;
};

// Deleting the handle withdraws the request. This is allowed even within a notification to the
// observer.
struct cc_request_closer {
    void operator()(pbx_cc_request* request) const {
        request->withdraw();
        retire(std::unique_ptr<retirable>(request));
    }
};
using cc_request_handle = std::unique_ptr<pbx_cc_request, cc_request_closer>;

} // namespace tarv_os
