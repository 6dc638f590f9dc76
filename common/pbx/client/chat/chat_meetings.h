// The audio conference of a chat, and its meeting at a provider of application sharing.
#pragma once

#include "common/pbx/client/chat/client_audioconf.h"

namespace tarv_os {

class appshare_meeting;
class pbx_client_im_meeting;

// Owned by its chat.
class chat_meetings {
public:
    class listener {
    public:
        // Sends the URL to all parties of the chat.
        virtual void invite_all(std::string_view url) const = 0;
        // Shows a message in the user's own client.
        virtual void show_text(std::string_view sender, std::string_view text,
                               const char* direction) const = 0;

    protected:
        ~listener() = default;
    };

    chat_meetings(pbx_client_session& session, uint32_t chat, const listener& to)
        : session_(session), chat_(chat), to_(to), conference_(session, *this) {}

    void open_conference(const std::string& hw, size_t seats);
    void start_meeting();
    std::vector<std::string> urls() const; // URLs to send to a party that joins the chat
    void close();

    // ---- Events of the conference and the meeting

    void conference_connected(const party_number& number);
    void meeting_created();
    void meeting_failed(const text& error);

private:
    const appshare_meeting* meeting_urls() const; // null until both URLs are known
    void report() const;
    void remove_meeting();

    pbx_client_session& session_;
    const uint32_t chat_;
    const listener& to_;
    client_audioconf conference_;
    std::string conference_url_;
    pbx_client_im_meeting* meeting_ = nullptr; // null if the chat has none
};

} // namespace tarv_os
