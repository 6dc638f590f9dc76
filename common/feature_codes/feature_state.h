// The settings of a user as they are stored: "cfu=200,dnd-int,mwi=1:0:2:77".
#pragma once

#include <optional>
#include <string>

namespace tarv_os {

// Each function reads the stored text again, because others may have changed it.
class feature_state {
public:
    virtual std::string read_state() = 0; // at most 255 characters
    virtual void write_state(std::string_view state) = 0;

    // Returns none if the item is missing, and an empty text if it has no value.
    std::optional<std::string> get_feature(std::string_view name);
    bool has_feature(std::string_view name) { return get_feature(name).has_value(); }
    // Returns false and changes nothing if the stored text would become too long.
    bool set_feature(std::string_view name, std::optional<std::string_view> value = {});
    void remove_feature(std::string_view name);

protected:
    ~feature_state() = default;
};

} // namespace tarv_os
