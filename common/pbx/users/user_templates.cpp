#include "common/pbx/users/user_templates.h"

#include "common/pbx/pbx_api.h"
#include "common/pbx/pbx_pseudo.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_object.h"

#include <set>

namespace tarv_os {

// A template has no logic: all that counts is its record.
static const class pbx_config_handler final : public pbx_pseudo_handler {
public:
    pbx_config_handler()
        : pbx_pseudo_handler("config", "Config Template",
                             {.endpoint = false, .no_registrations = true, .hides_devices = true}) {
    }

    std::unique_ptr<pbx_pseudo_user> create(pbx_api&, pbx_user&, const xml_io&,
                                            xml_io::index) const override {
        return std::make_unique<pbx_pseudo_user>();
    }
} config_handler;

void pbx_config_template::define(const user_record* record) {
    record_ = record;
    users_.notify([](template_user& each) { each.user->template_changed(); });
}

template_finder finder_of(const named_table<pbx_config_template>& templates) {
    return [&templates](const std::string& name) {
        const pbx_config_template* found = templates.find(name);
        return found ? found->record() : nullptr;
    };
}

std::vector<const user_record*> user_templates::records() const {
    return templates_of(user_.record(), finder_of(user_.pbx().templates()));
}

std::string user_templates::inherited_phone_config() const {
    std::string elements;
    for (const user_record* each : records())
        elements.insert(0, each->phone);
    return elements;
}

void user_templates::inherit() {
    named_table<pbx_config_template>& templates = user_.pbx().templates();
    std::set<std::string> names;
    for (const std::string& name : user_.record().template_names()) {
        names.insert(name);
        if (const user_record* named = finder_of(templates)(name))
            for (const std::string& further : named->template_names())
                names.insert(further);
    }
    std::list<pbx_config_template::template_user> inherited;
    for (const std::string& name : names) {
        pbx_config_template::template_user& added = inherited.emplace_back();
        added.user = &user_;
        added.of = templates.get(name);
        added.of->add(added);
    }
    inherited_ = std::move(inherited);
    effective_ = effective_settings(user_.record(), finder_of(templates));
}

void user_templates::publish_template() {
    const bool is_template = user_.object().handler() == &config_handler;
    if (own_ && (!is_template || own_->name() != user_.cn()))
        std::exchange(own_, {})->define(nullptr);
    if (!is_template)
        return;
    own_ = user_.pbx().templates().get(user_.cn());
    own_->define(&user_.record());
}

void user_templates::end() {
    inherited_.clear();
    if (own_)
        std::exchange(own_, {})->define(nullptr);
}

} // namespace tarv_os
