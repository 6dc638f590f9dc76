// Stands in for the forms of events and the readers of values until they land.
#include "test/script_form.h"

namespace tarv_os {

[[gnu::weak]] const script_form_base* script_form_base::find(const char*) {
    return nullptr;
}
[[gnu::weak]] void test_read_attr_u32(uint32_t& out, const script_element& element,
                                      const char* name) {
    if (element.has(name))
        out = element.document().get_attrib_unsigned(element.index(), name);
}
[[gnu::weak]] void test_read_attr_var(context_t&, const script_element&, const char*) {}

} // namespace tarv_os
