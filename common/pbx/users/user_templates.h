// Configuration templates, and what users inherit from them.
#pragma once

#include "common/lib/observer_list.h"
#include "common/pbx/named_table.h"
#include "common/pbx/record/user_record.h"

#include <list>

namespace tarv_os {

class pbx_user;

// The template of one name: empty while no object of the type "config" has that cn.
class pbx_config_template {
public:
    struct template_user : observer {
        pbx_user* user = nullptr;
        named_ref<pbx_config_template> of;
    };

    explicit pbx_config_template(std::string name) : name_(std::move(name)) {}

    const std::string& name() const { return name_; }
    const user_record* record() const { return record_; }
    void define(const user_record* record); // call it again after each change; updates its users
    void add(template_user& added) { users_.add(added); }

private:
    const std::string name_;
    const user_record* record_ = nullptr;
    observer_list<template_user> users_;
};

template_finder finder_of(const named_table<pbx_config_template>& templates);

class user_templates {
public:
    explicit user_templates(pbx_user& user) : user_(user) {}

    const user_settings& effective() const { return effective_; }
    std::vector<const user_record*> records() const; // highest priority first
    std::string inherited_phone_config() const;      // the `phone` elements, lowest priority first

    void inherit();          // updates what the user inherits from the templates
    void publish_template(); // updates the template that this object defines, if any
    void end();

private:
    pbx_user& user_;
    user_settings effective_;
    std::list<pbx_config_template::template_user> inherited_; // also templates of templates
    named_ref<pbx_config_template> own_;
};

} // namespace tarv_os
