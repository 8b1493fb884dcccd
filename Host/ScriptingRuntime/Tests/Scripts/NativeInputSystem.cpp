/*
 * Registers the static methods of an input system class that turn each notification into a log
 * line. NotifyUpdate does the main work: it walks the raw event buffer behind an address and,
 * depending on the update type, empties it.
 */
#include "ScriptClasses/Script.h"

#include <cstring>

using namespace QuarnEngine;

// A small input-system package: it logs what it hears.

namespace
{
constexpr int32_t kOncePerFrame = 1, kFixedStep = 2;

uint8_t ShouldRunUpdate(int32_t type, uint8_t)
{
    return type != kFixedStep;
}

void NotifyDeviceDiscovered(int32_t id, String* description)
{
    Debug::Log("device " + std::to_string(id) + " " + description->Utf8());
}

void NotifyBeforeUpdate(int32_t) {}

/// Takes the events once a frame, and only looks at them otherwise.
void NotifyUpdate(int32_t type, int64_t address)
{
    // The first eight bytes hold a pointer to the first event, and the count follows at byte 8.
    auto* const buffer = reinterpret_cast<uint8_t*>(address);
    const uint8_t* event;
    int32_t count;
    memcpy(&event, buffer, sizeof(event));
    memcpy(&count, buffer + 8, sizeof(count));
    std::string text = "update";
    for (; count > 0; --count)
    {
        uint16_t size, device;
        uint32_t id;
        memcpy(&size, event + 4, sizeof(size));
        memcpy(&device, event + 6, sizeof(device));
        memcpy(&id, event + 16, sizeof(id));
        text += ", ";
        // The four type letters lie in reverse order in memory, so they are read from the last
        // byte to the first.
        text.append({char(event[3]), char(event[2]), char(event[1]), char(event[0])});
        text += " " + std::to_string(size) + " of " + std::to_string(device) + " #" + std::to_string(id);
        // Events start at multiples of four bytes: a size of 30 moves on by 32.
        event += (size + 3) & ~3;
    }
    Debug::Log(text);
    if (type == kOncePerFrame)
        memset(buffer + 8, 0, 8);
}

const auto s_NativeInputSystem =
    Class<void>("QuarnEngineInternal.Input.NativeInputSystem", "QuarnEngine.InputModule.dll")
        .StaticMethod("ShouldRunUpdate", &ShouldRunUpdate)
        .StaticMethod("NotifyDeviceDiscovered", &NotifyDeviceDiscovered)
        .StaticMethod("NotifyBeforeUpdate", &NotifyBeforeUpdate)
        .StaticMethod("NotifyUpdate", &NotifyUpdate);
} // namespace
