/*
 * Finds the keyboard layout in use by asking the X server two things. A property of the root
 * window lists the configured layouts and variants, and the keyboard state tells which group is
 * active. The group's number then picks the matching entry from both lists.
 */
#include "Host/KeyboardLayout.h"

#include <X11/XKBlib.h>
#include <X11/Xatom.h>
#include <X11/Xlib.h>

#include <memory>

/// Returns one entry of a list that has commas between its entries.
static std::string GetEntry(const char* list, int index)
{
    std::string text = list ? list : "";
    for (; index > 0; --index)
    {
        const size_t comma = text.find(',');
        // Without another comma the whole rest goes, so an index past the end gives an empty
        // entry: of "us,de", index 1 leaves "de" and index 2 nothing.
        text.erase(0, comma == text.npos ? comma : comma + 1);
    }
    return text.substr(0, text.find(','));
}

std::string Host::GetX11KeyboardLayout()
{
    const std::unique_ptr<Display, int (*)(Display*)> display(XOpenDisplay(nullptr), &XCloseDisplay);
    if (!display)
        return {};
    const Atom property = XInternAtom(display.get(), "_XKB_RULES_NAMES", True);
    Atom type;
    int format;
    unsigned long size, rest;
    unsigned char* bytes = nullptr;
    constexpr long kMaxWords = 256;
    if (property == None || XGetWindowProperty(display.get(), DefaultRootWindow(display.get()), property, 0, kMaxWords,
                                               False, XA_STRING, &type, &format, &size, &rest, &bytes) != Success)
        return {};

    // Rules, model, layouts, variants and options, each with its terminator.
    std::string fields[5];
    const char* text = reinterpret_cast<char*>(bytes);
    const char* const end = text + size;
    // Fields beyond the end of the property stay empty. Xlib puts a zero byte behind the data, so
    // a last field without its terminator still ends.
    for (std::string& field : fields)
        if (text && text < end)
        {
            field = text;
            text += field.size() + 1;
        }
    if (bytes)
        XFree(bytes);
    XkbStateRec state = {};
    XkbGetState(display.get(), XkbUseCoreKbd, &state);
    const std::string layout = GetEntry(fields[2].c_str(), state.group);
    const std::string variant = GetEntry(fields[3].c_str(), state.group);
    return variant.empty() ? layout : layout + "(" + variant + ")";
}
