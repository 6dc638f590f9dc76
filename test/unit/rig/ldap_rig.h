// Directory modules and their users for tests in C++.
#pragma once

#include "common/lib/str.h"
#include "common/os/module.h"
#include "common/protocol/ldap/ldap_api.h"
#include "common/protocol/ldap/ldap_event.h"

#include <deque>
#include <gtest/gtest.h>

namespace tarv_os {

// An instance of the module `ldapdir`. It stops when this object is destroyed.
class started_directory {
public:
    explicit started_directory(const char* name, const std::string& providers = {}) {
        modman::start_cmdline(lib_string("ldapdir %s 0 %s", name, providers).c_str());
        instance_.reset(modman::find(name));
    }
    ~started_directory() {
        instance_.reset();
        serial_queue_run();
    }
    ldapapi& service() const { return *get_interface<ldapapi>(*instance_->get_serial()); }

private:
    std::unique_ptr<module_entity> instance_;
};

// The user of one directory connection. Each call returns after everything it caused has been
// handled.
class directory_user final : public serial {
public:
    explicit directory_user(const started_directory& directory, ldap_conn_config config = {})
        : serial("USER"), service_(directory.service()) {
        config.user = this;
        connection_ = service_.create_conn(config);
    }
    directory_user(const started_directory& directory, const char* context)
        : directory_user(directory) {
        EXPECT_EQ(bind(lib_string("cn=%s", context)), 0u);
    }
    ~directory_user() override { tell_module(serial_event_close{connection_}); }

    void tell(event e) {
        send(*connection_, std::move(e));
        serial_queue_run();
    }
    void tell_module(event e) {
        send(service_, std::move(e));
        serial_queue_run();
    }
    template <class Result>
    Result next() { // returns the next of the received events
        Result* result = heard.empty() ? nullptr : heard.front().as<Result>();
        EXPECT_TRUE(result) << "no " << Result::type.name;
        const Result taken = result ? *result : Result();
        if (result)
            heard.pop_front();
        return taken;
    }
    template <class Result>
    Result request(event e) {
        tell(std::move(e));
        return next<Result>();
    }

    uint32_t bind(const std::string& dn, const char* password = nullptr) {
        return request<ldap_event_bind_complete>(ldap_event_bind{dn, password}).result;
    }
    ldap_event_search_result search(ldap_event_search e) {
        return request<ldap_event_search_result>(std::move(e));
    }
    uint32_t put(const std::string& cn, std::vector<ldap_attribute> attributes = {}) {
        ldap_event_tarv_add_replace e{ldap_dn_of(cn)};
        for (auto& [name, value] : attributes)
            e.mods.push_back({ldap_mod_op::add, name, value});
        return request<ldap_event_tarv_add_replace_result>(std::move(e)).result;
    }
    uint32_t remove(const std::string& cn) {
        return request<ldap_event_delete_result>(ldap_event_delete{ldap_dn_of(cn)}).result;
    }
    ldap_entry entry(const std::string& cn) { // returns an empty entry if there is none
        auto found = search({.base = ldap_dn_of(cn), .filter = "(cn=*)"}).entries;
        return found.empty() ? ldap_entry() : found[0];
    }
    std::string names(const char* filter = "(cn=*)") {
        return names_in(search({.filter = filter}));
    }

    static std::string names_in(const ldap_event_search_result& result) { // "Anna,Ben"
        std::string all;
        for (const ldap_entry& entry : result.entries)
            all.append(all.empty() ? "" : ",").append(entry.value("cn"));
        return all;
    }

    std::deque<event> heard;

private:
    void serial_event(serial*, event& e) override { heard.push_back(std::move(e)); }

    ldapapi& service_;
    ldap_conn* connection_;
};

} // namespace tarv_os
