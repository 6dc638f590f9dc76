#include "common/protocol/h323/h450/h450_types.h"

#include "common/protocol/h323/h450/h450_operation.h"

namespace tarv_os::h450 {

const H4501SupplementaryService h4501{asn1_root, "h4501"};
const TarvelonicsH450Ext tarvelonicsH450Ext{asn1_root, "tarvelonicsH450Ext"};
const NonStandardParameter_h450 tarvelonicsParameter{asn1_root, "tarvelonicsParameter"};
const H450Extension dummy{asn1_root, "dummy"};

template <class... Arcs>
static oid below_maker(Arcs... arcs) {
    return oid_make(1, 3, 6, 1, 4, 1, maker_enterprise_number, arcs...);
}
static constexpr int operations_arc = 2, extension_arc = 3;

void Code::put(asn1_context& context, int code) const {
    if (code >= 0)
        choose(context, local).put_int(context, code);
    else
        choose(context, global).put(context, below_maker(operations_arc, -code));
}

std::optional<int> Code::get(const asn1_context& context) const {
    if (const int code = local.get_int(context); local.is_present(context) && code >= 0)
        return code;
    const auto arcs = global.get(context).match_prefix(below_maker(operations_arc));
    if (arcs.empty() || !arcs.front() || arcs.front() > INT32_MAX)
        return {};
    return -static_cast<int>(arcs.front());
}

const asn1* operation_value::get_type(const asn1_context& context) const {
    const operation* known = find_operation(code.get(context));
    return !known ? nullptr : is == argument ? known->invoke.type : known->result.type;
}

const asn1* TarvelonicsH450Data::get_type(const asn1_context& context) const {
    const oid named = tarvelonicsParameter.nonStandardIdentifier.object.get(context);
    return named == below_maker(extension_arc) ? &tarvelonicsH450Ext : nullptr;
}

void H450MixedExtension::choose_own(asn1_context& context) const {
    const auto& identifier = tarvelonicsParameter.nonStandardIdentifier;
    choose(context, own);
    identifier.choose(context, identifier.object).put(context, below_maker(extension_arc));
}

} // namespace tarv_os::h450
