// A store of configuration variables in memory. It replaces the store that scripts play.
#pragma once

#include "common/os/vars.h"

#include <map>
#include <vector>

namespace tarv_os {

// Replaces the_vars while this object exists, and notifies subscribers of each change.
class memory_vars final : public vars_api, private serial {
public:
    memory_vars() : serial("VARS"), before_(std::exchange(the_vars, this)) {}
    ~memory_vars() override { the_vars = before_; }

    // Returns "(none)" if there is no such variable.
    std::string value(const char* module, const char* name, int index = -1);

    bool create(const char* module, const char* name, int index, byte_view value,
                vars_type type = vars_type::plain) override;
    void remove(const char* module, const char* name, int index = -1) override;
    std::optional<vars_record> read(const char* module, const char* name, int index = -1) override;
    std::optional<vars_record> read_next_right(const char* module, const char* name,
                                               int index = -1) override;
    std::optional<vars_record> read_next_left(const char* module, const char* name,
                                              int index = -1) override;
    void watch(const char* module, const char* name, int index, serial& watcher,
               context_t context) override;
    void deliver(const char* module, const char* name, int index, serial& watcher,
                 context_t context) override;
    void publish(const char* module, const char* name, int index, byte_view value) override;

private:
    struct subscriber {
        serial_ref to;
        context_t context;
    };

    void notify(const std::string& key, const std::optional<vars_record>& record);

    vars_api* const before_;
    // Variables by "MODULE/NAME", or by "MODULE/NAME/00001" if they have an index.
    std::map<std::string, vars_record> records_;
    std::multimap<std::string, subscriber> subscribers_;
};

} // namespace tarv_os
