#pragma once

#include "Host/Desktop.h"
#include "Runtime/Core/String.h"

/// Returns an empty text when the user has copied anything but text. Main thread only.
inline core::string GetClipboardText()
{
    return core::string(Host::Desktop::Get().GetClipboardText().c_str());
}
inline void SetClipboardText(core::string_ref text)
{
    Host::Desktop::Get().SetClipboardText(std::string(text.data(), text.size()));
}
