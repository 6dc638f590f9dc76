#include "common/dect/radio/handsets/local_settings.h"

namespace tarv_os {

void local_settings::apply_options(std::string_view module_name) {
    options_.set_name_unless_given(module_name);
    if (masters_)
        apply(*masters_);
    else
        in_force_ = options_.read();
}

void local_settings::apply(const system_settings& from_master) {
    masters_ = from_master;
    options_.set(from_master);
    in_force_ = from_master;
    in_force_.name = options_.read().name;
    const auto& oem = in_force_.oem;
    oem_list_ =
        lib_string("%E,%E,%E,%E", oem[0].view(), oem[1].view(), oem[2].view(), oem[3].view());
}

void local_settings::write_form(xml_io& form, xml_io::index element) const {
    if (options_.has_sys_id())
        options_.write_form(setting_options::part::all, form, element);
}

} // namespace tarv_os
