#include "Host/Desktop.h"

#include "Host/SdlDesktop.h"

static Host::Desktop* s_Connected;
static Host::Desktop* s_Override;

namespace
{
/// Nobody shares anything, but what the player copies it can paste.
class LonelyDesktop final : public Host::Desktop
{
public:
    std::string GetClipboardText() const override { return m_ClipboardText; }
    void SetClipboardText(const std::string& text) override { m_ClipboardText = text; }

private:
    std::string m_ClipboardText;
};
} // namespace

Host::Desktop& Host::Desktop::Get()
{
    static LonelyDesktop s_WithoutScreens;
    return s_Override ? *s_Override : s_Connected ? *s_Connected : s_WithoutScreens;
}

bool Host::Desktop::Connect()
{
    if (s_Override)
        return true;
    if (!s_Connected)
        s_Connected = SdlDesktop::Connect().release(); // for as long as the process lives
    return s_Connected;
}

void Host::Desktop::Override(Desktop* other)
{
    s_Override = other;
}

const std::vector<Host::Screen>& Host::Desktop::GetScreens()
{
    static const std::vector<Screen> s_None;
    return s_None;
}
