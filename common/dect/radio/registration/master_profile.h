// Data that a radio has received from a master.
#pragma once

#include "common/dect/protocol/master_messages.h"
#include "common/dect/radio/interface/dectradio_reg_if.h"

namespace tarv_os {

class master_profile {
public:
    static constexpr const char* unknown_id = "unknown";

    const std::string& id() const { return id_; } // unknown_id until the master has sent it
    bool has_id(std::string_view id) const;
    // Settings for calls at this master.
    const master_settings& settings() const { return settings_; }
    // Passed to the air side with each handset.
    uint8_t dev_mm_support() const { return dev_mm_support_; }

    void apply(const radio_info& received);

private:
    std::string id_ = unknown_id;
    master_settings settings_;
    uint8_t dev_mm_support_ = 0;
};

} // namespace tarv_os
