// Forms that edit interfaces and routes. They write configuration lines, with which the relay is
// then configured again.
#pragma once

#include "common/os/config_writer.h"
#include "common/relay/config/interface_writer.h"
#include "common/relay/routing/gk_route_table.h"

namespace tarv_os {

class gk_interface;
class gk_registrar;

class relay_forms {
public:
    relay_forms(serial& gk, const gk_interface_table& interfaces, const gk_registrar& registrar,
                gk_route_table& routes)
        : gk_(gk), interfaces_(interfaces), registrar_(registrar), routes_(routes) {}

    // The first word is a command such as "submit-phys". Returns the answer, which is an empty text
    // for unknown commands. Returns packet() if the answer is sent later, when all lines are
    // stored.
    packet submit(serial& requester, arguments words);
    void config_result();
    void set_has_features() { has_features_ = true; }

private:
    struct form {
        serial& requester;
        arguments words;
        form_fields fields;
        bool is(const char* button) const { return fields["save"] == button; }
    };
    using route_lines = std::vector<std::string>;
    struct change {
        bool of_route = false;
        bool shown = false; // the answer shows the changed object, not only "ok"
        id8 id{};
        uint16_t map = 0;
        bool passwords_differ = false;
    };

    // ---- interface_forms.cpp
    void answer();
    void answer_previous(const serial& next);
    packet submit_interface(const form& sent, interface_kind kind);
    packet submit_alias(const form& sent);
    packet submit_maps(const form& sent);
    packet change_interface(const form& sent, const gk_interface& interface,
                            const interface_change& change);
    packet changed_interface_xml() const;

    // ---- route_forms.cpp
    packet submit_route(const form& sent);
    packet submit_cgpn(const form& sent);
    packet insert_template(const form& sent) const;
    packet delete_map(const form& sent);
    packet delete_route(const form& sent, const gk_to& route);
    struct map_boxes {
        std::string flags;    // one letter for each
        uint64_t sources = 0; // bits of the interfaces from which calls come
    };
    map_boxes checked_boxes(arguments words) const;
    packet edit_map(const form& sent);
    packet insert_route(const form& sent, const gk_to* beside, const std::string& text);
    std::string route_line(const id8& id, const std::string& text) const;
    route_lines unsaved_routes();
    packet change_routes(const form& sent, route_lines lines, change made);
    packet changed_route_xml() const;

    serial& gk_;
    const gk_interface_table& interfaces_;
    const gk_registrar& registrar_;
    gk_route_table& routes_;
    bool has_features_ = false;

    config_writer writer_;
    change changed_; // what the last form has changed
};

} // namespace tarv_os
