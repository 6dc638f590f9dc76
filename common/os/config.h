// The options of a module, declared as members and read like plain values:
//
//     class http : public module_entity, public serial, config_context {
//         config_bool trace_{this, "trace"};
//         config_unsigned port_{this, "port", 80};
//         config_text home_{this, "home"};
//         config_choice<tls_mode> tls_{this, "tls", {{"on", "TLS 1.2"}, {"off", "Disabled"}}};
//     };
//
// The slash options of a command line set them, and the module's form shows and changes them.
#pragma once

#include "common/lib/command_line.h"
#include "common/lib/document/xml.h"
#include "common/lib/enum_words.h"
#include "common/lib/ip_addr.h"
#include "common/lib/packet.h"
#include "common/os/config_writer.h"

#include <optional>

namespace tarv_os {

class config_context;
struct vars_notify;

// The changes that a submitted form makes to the stored command line of a module.
struct config_lines {
    std::string rem; // "rem SIP0 /port /trace": the options to remove
    std::string add; // "add SIP0 /port 5061": the options to add
};

// An option. Without a context only code can set it. It doesn't copy the names, keys and words that
// it is given, so they must be constants.
class config_var {
public:
    // The dynamic key names an attribute in configuration documents from DHCP:
    // "config/@stun-server".
    config_var(config_context* context, const char* name, const char* dynamic_key = nullptr);
    config_var(const config_var&) = delete;
    virtual ~config_var() = default;

    const char* name() const { return name_; }
    bool given() const { return given_; }     // set by the last command line or by code
    bool changed() const { return changed_; } // whether the last operation changed the value
    void set_given() { given_ = true; }
    void clear_changed() { changed_ = false; }

    virtual void reset() = 0;
    virtual void parse(arguments group) = 0; // `group` holds the option's name, then its values
    virtual void xml(xml_io& form, xml_io::index element) const = 0;

    // Called for a submitted form: prepare(), then print() for each field of the option, then
    // print_extra().
    virtual void prepare() {}
    virtual void print(arguments group, config_lines& lines) = 0;
    virtual void print_extra(config_lines&) {}

protected:
    friend class config_context;
    virtual bool read_dyn(const char*) { return false; } // false if the text is not a valid value
    virtual void clear_dyn() {}

    bool given_ = false;
    bool changed_ = false;

private:
    const char* name_;
    const char* dynamic_key_;
    int dynamic_source_ = -1;
    config_var* next_ = nullptr; // the option declared before this one
};

template <class T>
class config_value : public config_var {
public:
    const T& value() const { return value_; }
    const T& in_force() const { return dynamic_ ? *dynamic_ : value_; } // DHCP takes precedence

    void set(T value);
    void reset() final;
    void parse(arguments group) final;
    void xml(xml_io& form, xml_io::index element) const override;

protected:
    config_value(config_context* context, const char* name, T value, const char* dynamic_key)
        : config_var(context, name, dynamic_key), default_(value), value_(std::move(value)) {}

    virtual std::optional<T> read(const char* word) const = 0; // none if the word isn't valid
    virtual T alone() const = 0; // value of an option that is given without one
    virtual void write(xml_io& form, xml_io::index element, const char* attribute,
                       const T& value) const = 0;
    virtual std::optional<T> read_dynamic(const char* text) const { return read(text); }
    void write_dynamic(xml_io& form, xml_io::index element) const;

    const T default_;

private:
    void assign(T value);
    bool read_dyn(const char* text) final;
    void clear_dyn() final { dynamic_.reset(); }

    T value_;
    std::optional<T> dynamic_;
};

extern template class config_value<bool>;
extern template class config_value<uint32_t>;
extern template class config_value<ip_addr>;
extern template class config_value<text>;

// "/trace" alone means the opposite of the default.
class config_bool final : public config_value<bool> {
public:
    config_bool(config_context* context, const char* name, bool value = false,
                const char* dynamic_key = nullptr)
        : config_value(context, name, value, dynamic_key) {}
    operator bool() const { return value(); }

    void prepare() override { in_form_ = false; }
    void print(arguments group, config_lines& lines) override;
    void print_extra(config_lines& lines) override;

private:
    std::optional<bool> read(const char* word) const override;
    bool alone() const override { return !default_; }
    void write(xml_io& form, xml_io::index element, const char* attribute,
               const bool& value) const override;

    bool in_form_ = false; // the submitted form has a value for this option
};

// A number as written in C: decimal, 0x or octal. "/port" alone means 0.
class config_unsigned : public config_value<uint32_t> {
public:
    config_unsigned(config_context* context, const char* name, uint32_t value = 0,
                    const char* dynamic_key = nullptr)
        : config_value(context, name, value, dynamic_key) {}
    operator uint32_t() const { return value(); }

    void print(arguments group, config_lines& lines) final;

private:
    std::optional<uint32_t> read(const char* word) const override;
    uint32_t alone() const final { return 0; }
    void write(xml_io& form, xml_io::index element, const char* attribute,
               const uint32_t& value) const override;
};

class config_hex final : public config_unsigned {
public:
    using config_unsigned::config_unsigned;

private:
    std::optional<uint32_t> read(const char* word) const override;
    void write(xml_io& form, xml_io::index element, const char* attribute,
               const uint32_t& value) const override;
};

class config_ip final : public config_value<ip_addr> {
public:
    config_ip(config_context* context, const char* name, const ip_addr& value = {},
              const char* dynamic_key = nullptr)
        : config_value(context, name, value, dynamic_key) {}
    operator const ip_addr&() const { return value(); }

    void print(arguments group, config_lines& lines) override;

private:
    std::optional<ip_addr> read(const char* word) const override;
    ip_addr alone() const override { return {}; }
    void write(xml_io& form, xml_io::index element, const char* attribute,
               const ip_addr& value) const override;
};

// "/name" alone leaves the text as it is.
class config_text final : public config_value<text> {
public:
    config_text(config_context* context, const char* name, const char* value = "",
                const char* dynamic_key = nullptr)
        : config_value(context, name, value, dynamic_key) {}
    operator const text&() const { return value(); }
    const char* c_str() const { return value().c_str(); }
    bool empty() const { return value().empty(); }

    void set(text value) { config_value::set(value ? std::move(value) : default_); }

    void print(arguments group, config_lines& lines) override;

private:
    std::optional<text> read(const char* word) const override;
    std::optional<text> read_dynamic(const char* text) const override;
    text alone() const override { return value(); }
    void write(xml_io& form, xml_io::index element, const char* attribute,
               const text& value) const override;
};

// An option whose value is one of several words.
struct config_word {
    const char* name;
    const char* text = nullptr; // shown in the form; null: the name is shown
};

class config_words : public config_value<uint32_t> {
public:
    void offer(std::vector<config_word> words) { words_ = std::move(words); }
    void set_text(std::string_view name); // an unknown name selects the default
    const char* chosen() const { return words_.at(in_force()).name; }

    void xml(xml_io& form, xml_io::index element) const final;
    void print(arguments group, config_lines& lines) final;

protected:
    config_words(config_context* context, const char* name, std::vector<config_word> words,
                 uint32_t value, const char* dynamic_key)
        : config_value(context, name, value, dynamic_key), words_(std::move(words)) {}

private:
    std::optional<uint32_t> read(const char* word) const final;
    uint32_t alone() const final { return default_; }
    void write(xml_io& form, xml_io::index element, const char* attribute,
               const uint32_t& value) const final;

    std::vector<config_word> words_;
};

// An option that is one word of a list. Its value is the word's position, from 0, or an enumeration
// in the same order.
template <class E = uint32_t>
class config_choice final : public config_words {
public:
    template <size_t N>
    config_choice(config_context* context, const char* name, const config_word (&words)[N],
                  E value = {}, const char* dynamic_key = nullptr)
        : config_words(context, name, {words, words + N}, static_cast<uint32_t>(value),
                       dynamic_key) {
        static_assert(!std::is_enum_v<E> || N == enum_size<E>(), "a word for each value");
    }
    // Creates an option whose words are set later, by offer().
    config_choice(config_context* context, const char* name, E value = {})
        : config_words(context, name, {}, static_cast<uint32_t>(value), nullptr) {}
    E value() const { return static_cast<E>(config_words::value()); }
    E in_force() const { return static_cast<E>(config_words::in_force()); }
    operator E() const { return value(); }
    void set(E value) { config_words::set(static_cast<uint32_t>(value)); }
};

// The options of one object.
class config_context {
public:
    // The watcher, if any, receives the values from DHCP as vars_notify events with context 0, and
    // must pass them to dyn_config().
    explicit config_context(serial* watcher = nullptr);
    config_context(const config_context&) = delete;
    void declare(config_var& var);

    void parse(arguments args); // options missing from the line return to their defaults

    // Writes the attributes and children of all options, last declared first.
    void xml_form(xml_io& form, xml_io::index element, arguments words) const;

    // Handles a submitted form; `words` are those after "form" in the command. Sends the changes
    // line by line to the configuration store or, if there is none, to the requester. The requester
    // receives the new xml_info() once config_result() has counted all answers. Until then other
    // forms are refused, and so is a form whose lines are too long. `configuration_name` is the
    // name of the instance, for a sub-object its full name.
    bool mod_form(serial& from, serial& requester, const char* configuration_name, arguments words,
                  serial* store = nullptr);
    bool config_result(serial& from); // returns true for the last awaited answer

    void dyn_config(const vars_notify& document);

    bool reset_required = false; // shown in the form
    text error;                  // shown in the form

protected:
    ~config_context() = default;

    virtual packet xml_info(arguments) { return {}; } // the answer to the form command
    virtual void parse_option_unknown(arguments) {}   // the arguments start at the unknown option
    virtual void prepare_form() {}
    virtual void form_option_unknown(arguments /*group*/, config_lines&) {}
    virtual void print_extra(config_lines&) {}
    // Called after a change from DHCP; modules also call it after parsing.
    virtual void dyn_config_changed() {}

private:
    config_var* find(const char* name) const; // null if there is no such option
    void handle_form_field(arguments group, config_lines& lines);

    config_var* newest_ = nullptr;
    serial* watcher_;
    config_writer writer_;
};

} // namespace tarv_os
