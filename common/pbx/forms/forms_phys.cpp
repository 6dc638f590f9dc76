// The sub-object "forms_phys": a display at the far end of a data link. Its first argument names
// the module instance that provides the link.
#include "common/os/modular.h"
#include "common/pbx/forms/forms_soap.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

namespace {

class forms_phys final : public modular_entity, public forms_soap, public serial {
public:
    MEM_CLASS(forms_phys, "forms_phys")

    forms_phys(modular& owner, arguments args)
        : modular_entity(owner, args), serial(owner, "FORMS-PHYS", owner.level()) {}

    bool cmd(bool is_new, arguments args) override {
        serial* link = is_new && !args.empty() ? modman::find_serial(args[0]) : nullptr;
        if (link)
            send(*link, ph_event_activate{});
        return link || !is_new;
    }

    void serial_event(serial* sender, event& e) override {
        dispatch<&forms_phys::on_activate, &forms_phys::on_deactivate, &forms_phys::on_recv_result>(
            *this, e, sender);
    }

private:
    using serial::send;
    void send(packet message) override {
        if (attached_)
            return send(link_, ph_event_send{.data = std::move(message)});
        if (waiting_.count() == most_waiting)
            waiting_.clear(); // applications redraw everything when the display connects
        waiting_.put_tail(std::move(message));
    }

    void on_activate(ph_event_activate&, serial* sender) {
        attached_ = true;
        link_ = sender;
        attach(modular_entity::name());
        while (packet message = waiting_.get())
            send(std::move(message));
    }
    void on_deactivate(ph_event_deactivate&, serial*) {
        attached_ = false;
        detach();
        waiting_.clear(); // also drops what applications have sent during detach()
    }
    void on_recv_result(ph_event_recv_result& e, serial*) { recv(e.data); }

    static constexpr int most_waiting = 10'000;

    serial_ref link_;
    bool attached_ = false;
    queue waiting_; // messages for when the link is up
};

modular_handler_of<forms_phys> forms_phys_handler("forms_phys");

} // namespace

} // namespace tarv_os
