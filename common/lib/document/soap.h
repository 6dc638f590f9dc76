// SOAP 1.1 messages with WS-Addressing ids: a reader for received messages, and a writer.
#pragma once

#include "common/lib/document/xml.h"
#include "common/lib/str.h"

#include <string>

namespace tarv_os {

// Encoded messages contain the types of arrays and structures, literal ones don't. An answer has
// the style of its request.
enum class soap_style : uint8_t { encoded, literal };

// The parameters in one element of a message. They are found by their full names, including the
// prefix.
//
//     soap_reader entries = request.enter_array("info");
//     while (soap_reader entry = entries.enter_struct("item"))
//         add_info(entry.get_string("type"), entry.get_int("vali"));
class soap_reader {
public:
    soap_reader() = default; // creates a reader for a missing element
    soap_reader(const xml_io& document, xml_io::index element)
        : document_(&document), element_(element) {}

    explicit operator bool() const { return element_ != xml_io::none; }
    const char* type() const; // "Array" for xsi:type="SOAP-ENC:Array"; empty without one

    // In an array, each call finds the next child of that name. After the last child, it returns an
    // empty reader once, and then starts again.
    soap_reader enter_struct(const char* name);
    soap_reader enter_array(const char* name);
    text get_string(const char* name); // none if the element is missing or empty

    // get_bool(), get_int() and get_hex() always read the first child of that name, even in an
    // array.
    bool get_bool(const char* name) const;    // only "true" is true
    int32_t get_int(const char* name) const;  // reads numbers as in C: 10, 0x1f, 010
    uint32_t get_hex(const char* name) const; // reads a hexadecimal number such as 1f

    uint32_t get_vx_version() const; // returns 800 if there is a child named "vx800"

protected:
    xml_io::index element() const { return element_; }

private:
    xml_io::index child(const char* name) const; // a null name finds the first child
    xml_io::index next_child(const char* name);
    // Returns the text without decoding its entities. Without a text, returns "".
    const char* content(xml_io::index element) const;

    const xml_io* document_ = nullptr;
    xml_io::index element_ = xml_io::none;
    bool in_array_ = false;
    xml_io::index last_item_ = xml_io::none;
};

// Selects whether an element with "href" is replaced by the element with that "id".
enum class soap_references : uint8_t { ignored, resolved };

// A received message. Its parameters are in the method's element. A text that isn't a SOAP envelope
// may still be a well-formed XML document.
class soap_message : public soap_reader {
public:
    // Reads at most `limit` bytes of the received text, in UTF-8 or Latin-1.
    soap_message(const packet& received, int limit, soap_references references);

    bool empty() const { return empty_; }
    bool is_xml() const { return is_xml_; }
    xml_io& document() { return xml_; }

    const char* method() const { return method_; } // without prefix; null without an envelope
    // Null if the message declares no namespace for the method.
    const char* method_namespace() const;
    soap_style style() const;

    // The ids in the header, or none.
    const text& message_id() const { return message_id_; }
    const text& relates_to() const { return relates_to_; }

private:
    void open();
    void read_ids(xml_io::index header);

    xml_io xml_;
    bool empty_; // true if the received text was empty
    bool is_xml_;
    const char* method_ = nullptr;
    text message_id_;
    text relates_to_;
};

// Optional parts of an envelope. Null ids are left out.
struct soap_envelope {
    const char* message_id = nullptr;
    const char* relates_to = nullptr;
    soap_style style = soap_style::encoded;
};

// Adds values to one element of a message. Names must be constants. Nothing can be added to an
// element once something follows it.
//
//     soap_writer entries = answer.begin_array("info", "i:Info");
//     for (const call_info& info : infos)
//         entries.begin_struct("item").put_string("type", info.type).put_int("vali", info.value);
class soap_writer {
public:
    // Writes an envelope and adds the values to its method. If `name_space` starts with '*', no
    // namespaces are declared.
    soap_writer(xml_io& document, const char* name_space, const char* method,
                const soap_envelope& envelope = {});
    // Writes values without an envelope. The document can have only one top element.
    explicit soap_writer(xml_io& document, soap_style style = soap_style::encoded);

    soap_writer begin_struct(const char* name, const char* type = nullptr);
    soap_writer begin_array(const char* name, const char* item_type = "xsd:anyType");

    soap_writer& put_bool(const char* name, bool value);
    soap_writer& put_int(const char* name, int32_t value);
    soap_writer& put_hex(const char* name, uint32_t value);
    soap_writer& put_string(const char* name, str::view value);
    soap_writer& put_wstring(const char* name, std::u16string_view value);
    soap_writer& put_packet(packet element); // adds an element that exists as XML
    // A text that is none is marked as null.
    soap_writer& put_packet_element(const char* name, const packet& text);

private:
    xml_io::index add(const char* name);
    void count_item();

    xml_io& document_;
    const soap_style style_;
    xml_io::index element_ = xml_io::none;
    xml_io::index array_type_ = xml_io::none; // the attribute "i:Info[3]" of an encoded array
};

} // namespace tarv_os
