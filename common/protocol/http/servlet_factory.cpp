#include "common/protocol/http/servlet.h"

namespace tarv_os {

static constinit const servlet_kind* newest_servlet_kind = nullptr;

static uint32_t method_bit(http_method method) {
    return 1u << static_cast<unsigned>(method);
}

servlet_kind::servlet_kind(httpfile_type type, std::initializer_list<http_method> methods)
    : type_(type), next_(std::exchange(newest_servlet_kind, this)) {
    for (const http_method method : methods)
        methods_ |= method_bit(method);
}

std::unique_ptr<servlet> servlet_factory(servlet_context& context, httpfile_type type,
                                         http_method method) {
    for (const servlet_kind* kind = newest_servlet_kind; kind; kind = kind->next_)
        if (kind->type_ == type && (!kind->methods_ || kind->methods_ & method_bit(method)))
            return kind->create(context);
    return nullptr;
}

} // namespace tarv_os
