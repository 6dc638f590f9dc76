// The module "phys_extension": remote applications use the displays that run as its sub-objects.
// Its start line names the module instance that provides the data link.
#include "common/lib/str.h"
#include "common/os/config.h"
#include "common/os/modular.h"
#include "common/pbx/forms/soap_forms.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

namespace {

class phys_extension final : public modular, soap_forms, config_context {
public:
    MEM_CLASS(phys_extension, "phys_extension")

    explicit phys_extension(arguments args)
        : modular(args[0], "PHYS-EXT"), soap_forms(static_cast<modular&>(*this)) {}

    bool configure(bool is_new, arguments args) override {
        parse(args);
        trace_forms = trace_;
        serial* link = is_new && !args.empty() ? modman::find_serial(args[0]) : nullptr;
        if (link && link->bind(*this, 0))
            link_ = link;
        return true;
    }

private:
    packet xml_cmd(serial&, arguments, const char*, const ip_addr&) override { return {}; }

    void module_event(serial*, event& e) override {
        dispatch<&phys_extension::on_deactivate, &phys_extension::on_recv_result>(*this, e);
    }
    void on_deactivate(ph_event_deactivate&) { detach(); }
    void on_recv_result(ph_event_recv_result& e) { recv(e.data); }

    using serial::send;
    void send(packet message) override { send(link_, ph_event_send{.data = std::move(message)}); }

    config_bool trace_{this, "trace"};
    serial_ref link_;
};

class phys_extension_modular final : public module_modular {
public:
    using module_modular::module_modular;
    modular* create_modular(arguments args) override {
        const bool other_number = args.size() > 1 && str::to_int(args[1]) != 0;
        return other_number ? nullptr : new phys_extension(args);
    }
};

phys_extension_modular phys_extension_kind("phys_extension");

} // namespace

} // namespace tarv_os
