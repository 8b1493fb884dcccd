#pragma once

#include "Runtime/Core/StringRef.h"

/// The settings the player starts with: keys in the order in which they first came, each with a list of texts. They
/// come from the data folder's "boot.config" and from the command line, which overrides the file:
///
///     gfx-enable-gfx-jobs = 1                     -gfx-enable-gfx-jobs 1
///     job-worker-count=4                          -job-worker-count 4
///
/// Keys match in any case. Code declares the settings it reads as BootConfigParameter.
///
/// The store takes its memory from the C library, since the allocators are set up by what it says. The main thread
/// fills it before there are others; afterwards everyone may read.
class BootConfigData
{
public:
    constexpr BootConfigData() = default;
    ~BootConfigData() { Clear(); }
    BootConfigData(const BootConfigData&) = delete;
    BootConfigData& operator=(const BootConfigData&) = delete;

    // These empty the store first. `arguments` come without the program's path.

    /// Returns false when the file can't be read; the store is then left as it was.
    bool LoadFile(const char* const* arguments, size_t count, const char* path);
    void Parse(const char* const* arguments, size_t count, const char* text);
    void AddCommandLineArgs(const char* const* arguments, size_t count);

    // A key or value that is a null pointer is none, other than an empty text.

    /// Adds the key if need be, and the value behind its others.
    void Append(core::string_ref key, core::string_ref value);
    /// Replaces all values of the key by this one.
    void Set(core::string_ref key, core::string_ref value);

    bool HasKey(core::string_ref key) const { return Find(key) != nullptr; }
    /// Returns null when the key has fewer values.
    const char* GetValue(core::string_ref key, size_t index = 0) const;

private:
    struct Value
    {
        Value* next;
        const char* text;
    };
    struct Entry
    {
        Entry* next;
        Value* firstValue;
        const char* key;
    };

    Entry* Find(core::string_ref key) const;
    Entry* FindOrAdd(core::string_ref key);
    void AddArguments(const char* const* arguments, size_t count);
    void Clear();
    static void ClearValues(Entry* entry);

    Entry* m_FirstEntry = nullptr;
};

namespace BootConfig
{
/// The process's own settings.
BootConfigData* GetGlobalData();
} // namespace BootConfig

/// Fills the process's settings from the file of that name and the arguments. Returns false when the file can't be
/// read.
bool LoadBootConfig(const char* const* arguments, size_t count, const char* format, ...)
    __attribute__((format(printf, 3, 4)));

// These ask the process's settings.
bool HasBootConfigKey(core::string_ref key);
const char* GetBootConfigValue(core::string_ref key, size_t index = 0);
/// Whether the key's first value is this text, in any case.
bool BootConfigValueEquals(core::string_ref key, const char* text);
