#include "common/lib/str.h"
#include "common/os/kernel.h"
#include "common/os/vars.h"
#include "common/protocol/http/servlet.h"

namespace tarv_os {

// Replaces the markers in its file by data of the device.
class servlet_vars final : public servlet {
public:
    MEM_CLASS(servlet_vars, "servlet_vars")
    using servlet::servlet;

private:
    static constexpr size_t max_variable_name = 40;

    void login_ok() override {
        std::string page;
        for (std::string_view rest = content; !rest.empty();) {
            page += str::take_until(rest, "%");
            if (rest.empty())
                break;
            const char marker = rest[0];
            rest.remove_prefix(1);
            page += marker == '(' ? variable(str::take_until(rest, ")")) : value_of(marker);
        }
        answer(page);
    }

    static std::string variable(std::string_view name) {
        const std::string key(name.substr(0, max_variable_name));
        const auto record = the_vars ? the_vars->read(key.c_str(), nullptr) : std::nullopt;
        return std::string(record ? record->str() : "");
    }

    std::string value_of(char marker) const {
        switch (marker) {
        case 'M':
            return kernel::get_mode("MINI", nullptr).value_or("");
        case 'N':
            return std::string(context.realm());
        case 'U':
            return "http://www.tarvelonics.example";
        case 'a':
            return {};
        case 'b':
            return "boot.bin";
        case 'f':
            return "firmware.bin";
        case 'n': {
            const std::string name = kernel::get_device_name();
            return str::xml_escape(name.empty() ? context.head.host : name);
        }
        case 'h':
            return str::xml_escape(context.head.host);
        case 'p':
            return kernel::get_product();
        default:
            return {marker};
        }
    }
};

static const servlet_kind_of<servlet_vars> vars_kind(httpfile_type::vars, {http_method::get});

} // namespace tarv_os
