#include "common/pbx/pbx_pseudo.h"
#include "common/pbx/watch/monitor_binding.h"

namespace tarv_os {
namespace {

// Connects an observer with the display (GUI) that a special object offers. The observer needs no
// rights, because the object itself decides what to show.
class pbx_gui final : public pbx_monitor {
public:
    pbx_gui(pbx_user& owner, pbx_gui_info& info, sig_party target)
        : pbx_monitor(owner,
                      {.target = std::move(target),
                       .local_only = true,
                       .groups = false,
                       .on_behalf_of = watcher_identity()},
                      0),
          info_(info) {}

    void send(std::string_view command) const {
        if (target_user() && target_user()->pseudo())
            target_user()->pseudo()->gui_command(info_, command);
    }

private:
    void report_state(bool up) override {
        if (!ended())
            info_.state(address(), up);
    }

    pbx_gui_info& info_;
};

} // namespace

monitor_handle open_gui(pbx_user& user, pbx_gui_info& info, sig_party target) {
    monitor_handle made(new pbx_gui(user, info, std::move(target)));
    made->connect();
    return made;
}

void send_gui_command(const monitor_handle& gui, std::string_view command) {
    if (const auto* display = dynamic_cast<const pbx_gui*>(gui.get()))
        display->send(command);
}

} // namespace tarv_os
