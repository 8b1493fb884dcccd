/*
 * Reports facts about the machine in the units and texts that the rest of the engine works with.
 * The functions ask the host layer on each call and keep nothing themselves; where a number is
 * missing, they return a fixed substitute. The graphics memory takes more work: the adapter whose
 * model name shares most words with the renderer's name is picked first, and its memory is
 * returned.
 */
#include "Runtime/System/SystemInfo.h"

#include "Host/SystemInformation.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/StringSplit.h"
#include "Runtime/Logging/LogEntry.h"

#include <cctype>

static const Host::SystemInformation& GetMachine()
{
    return Host::SystemInformation::Get();
}

// --- Battery ---

float GetBatteryLevel()
{
    const std::optional<Host::Battery> battery = GetMachine().GetInternalBattery();
    // The cast comes before the division; as integers, 50 of 100 would give 0. A maximum of 0
    // counts as no battery.
    return battery && battery->maximumCapacity != 0 ? float(battery->currentCapacity) / battery->maximumCapacity : -1;
}

BatteryStatus GetBatteryStatus()
{
    const std::optional<Host::Battery> battery = GetMachine().GetInternalBattery();
    if (!battery)
        return kBatteryUnknown;
    if (!battery->isOnMainsPower)
        return kBatteryDischarging;
    // Full is tested first, so a battery that reports both charged and charging is full.
    return battery->isCharged ? kBatteryFull : battery->isCharging ? kBatteryCharging : kBatteryNotCharging;
}

// --- System and processor ---

core::string GetOperatingSystem()
{
    const Host::OperatingSystemVersion version = GetMachine().GetOperatingSystemVersion();
    return core::Format("Mac OS X %i.%i.%i", version.major, version.minor, version.patch);
}

int32_t GetOperatingSystemVersionNumber()
{
    const Host::OperatingSystemVersion version = GetMachine().GetOperatingSystemVersion();
    // Comparable with MacVersion: 11.2.3 gives 110203. The order holds as long as minor and patch
    // stay below 100.
    return version.major * 10000 + version.minor * 100 + version.patch;
}

core::string GetProcessorType()
{
    const std::optional<std::string> brand = GetMachine().GetProcessorBrand();
    if (!brand)
        return core::string("Unknown");
    // isspace is undefined for negative characters, hence the cast. Past the end nothing is a
    // space, so a single trailing one is kept.
    const auto isSpace = [&](size_t i) { return i < brand->size() && isspace(uint8_t((*brand)[i])); };
    core::string type;
    for (size_t i = 0; i < brand->size(); ++i)
        if (!isSpace(i) || !isSpace(i + 1)) // the last of several spaces stays
            type += (*brand)[i];
    return type;
}

int32_t GetProcessorFrequencyMHz()
{
    constexpr uint64_t kMHz = 1000000;
    return int32_t(GetMachine().GetProcessorFrequency().value_or(0) / kMHz);
}

int32_t GetProcessorCount()
{
    return GetMachine().GetProcessorCount().value_or(1);
}

// --- Memory ---

uint64_t GetPhysicalMemoryMB()
{
    if (const std::optional<uint64_t> bytes = GetMachine().GetPhysicalMemory())
        return *bytes >> 20;
    LogMessage("Could not retrieve amount of RAM, using 1024MB. ");
    return 1024;
}

uint64_t GetUsedSystemMemoryMB()
{
    if (const std::optional<uint64_t> bytes = GetMachine().GetUsedMemory())
        return *bytes >> 20;
    LogMessage("Could not retrieve amount of used RAM, using 0MB. ");
    return 0;
}

uint64_t GetProcessPhysicalFootprint()
{
    return GetMachine().GetProcessFootprint().value_or(0);
}

namespace
{
// An empty model or 0 megabytes means not found yet; Describe fills only such fields.
struct GraphicsCard
{
    core::string model;
    uint32_t megabytes = 0;
};

core::string GetText(const Host::PropertyMap& properties, std::string_view key)
{
    const auto found = properties.find(key);
    if (found == properties.end())
        return {};
    if (const auto* text = std::get_if<std::string>(&found->second))
        return core::string(text->data(), text->size());
    const auto* bytes = std::get_if<std::vector<uint8_t>>(&found->second);
    return bytes ? core::string(reinterpret_cast<const char*>(bytes->data()), bytes->size()) : core::string();
}

uint32_t GetNumber(const Host::PropertyMap& properties, std::string_view key)
{
    const auto found = properties.find(key);
    if (found != properties.end() && std::holds_alternative<int64_t>(found->second))
        return uint32_t(std::get<int64_t>(found->second));
    // Bytes 00 06 00 00 give 0x600, or 1536. The cast to uint8_t keeps a byte from 0x80 on from
    // setting the higher bits as well. A missing property gives 0.
    const core::string bytes = GetText(properties, key); // the lowest first
    uint32_t number = 0;
    for (size_t i = 0; i < bytes.size() && i < sizeof(number); ++i)
        number |= uint32_t(uint8_t(bytes[i])) << (8 * i);
    return number;
}

void Describe(GraphicsCard& card, const Host::PropertyMap& properties)
{
    if (card.model.empty())
        card.model = GetText(properties, "model");
    if (card.megabytes == 0)
        card.megabytes = GetNumber(properties, "VRAM,totalMB");
}

int CountCommonWords(core::string_ref a, core::string_ref b)
{
    dynamic_array<core::string> wordsOfA, wordsOfB;
    core::SplitAny(a, " \t\n", wordsOfA);
    core::SplitAny(b, " \t\n", wordsOfB);
    int count = 0;
    // Every pair counts, so a word that occurs twice in one text and once in the other adds 2.
    for (const core::string& word : wordsOfA)
        for (const core::string& other : wordsOfB)
            count += word == other;
    return count;
}
} // namespace

int32_t GetGraphicsMemoryMB(core::string_ref renderer)
{
    constexpr int32_t kUnknown = 1024;
    GraphicsCard best;
    // Starts below 0 so that the first adapter is taken even without a common word; on a tie the
    // earlier one stays.
    int mostWords = -1;
    for (const Host::DisplayAdapter& adapter : GetMachine().GetDisplayAdapters())
    {
        GraphicsCard card;
        Describe(card, adapter.properties);
        // The adapter itself was described first, so a descendant adds only what is missing there.
        for (const Host::PropertyMap& descendant : adapter.descendants)
            if (GetText(descendant, "IOClass") == "IntelAccelerator")
                Describe(card, descendant);
        const int words = CountCommonWords(renderer, card.model);
        if (words <= mostWords)
            continue;
        mostWords = words;
        best = std::move(card);
    }
    // Still negative only if there is no adapter.
    if (mostWords < 0)
        return kUnknown;
    if (best.megabytes != 0)
        return int32_t(best.megabytes);
    // The renderer's name is copied, since %s needs a closing zero, which a mere view of a text
    // need not have.
    LogMessage("Could not retrieve amount of GPU RAM, using 1024MB. Current renderer \"%s\", found IOKit renderer "
               "\"%s\"",
               core::string(renderer).c_str(), best.model.c_str());
    return kUnknown;
}

// --- Identity ---

core::string GetDeviceUniqueIdentifier()
{
    return core::string(GetMachine().GetPlatformUUID().c_str());
}

core::string GetDeviceName()
{
    return core::string(GetMachine().GetComputerName().c_str());
}

core::string GetDeviceModel()
{
    return core::string(GetMachine().GetComputerModel().c_str());
}
