/*
 * Keeps settings as a linked list of keys, each with a list of values, and looks keys up without
 * regard to case. Parse takes the text of a file first and the command line after it, so that an
 * option replaces what the file says. Texts are copied into the records, so callers may drop
 * theirs, but a pointer from GetValue lasts only until its key is set again or the data is
 * cleared. The free functions at the end work on one global object.
 */
#include "Runtime/Core/BootConfigData.h"

#include "Runtime/Core/Format.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Core/StringSplit.h"

#include <cstdio>
#include <cstdlib>

using core::string_ref;

namespace
{
constexpr char kBlanks[] = " \t";
constexpr char kLineBreaks[] = "\n\v\f\r";
constexpr char kWhiteSpace[] = " \t\n\v\f\r";

/// Fewer bytes than this are read into the stack.
constexpr size_t kStackBufferSize = 1999;

// Initialized at compile time, so constructors of other globals can already use it.
constinit BootConfigData s_GlobalData;

/// A record and the text it points to, in one block.
template <class Record>
Record* AllocateRecord(string_ref text, const char* Record::*member)
{
    // The text lies right behind the record, so a single free releases both. The extra byte is for
    // the closing null.
    void* block = malloc(sizeof(Record) + text.size() + 1);
    if (!block)
        abort();
    Record* record = new (block) Record();
    char* copy = reinterpret_cast<char*>(record + 1);
    core::CopyStringBounded(copy, text.size() + 1, text.data(), text.size());
    record->*member = copy;
    return record;
}

/// "-5" and "-" are values.
bool IsOption(const char* argument)
{
    return argument[0] == '-' && argument[1] != '\0' && !(argument[1] >= '0' && argument[1] <= '9');
}

/// Cuts the text up to the first of the characters off its front.
string_ref TakeUntil(string_ref& text, const char* characters)
{
    // The character found stays at the front of `text`, where Parse checks whether it is a "=". If
    // none is found, everything is taken.
    const string_ref taken = text.substr(0, text.find_first_of(characters));
    text.remove_prefix(taken.size());
    return taken;
}

string_ref WithoutBlanksBehind(string_ref text)
{
    // If there are only blanks, the search gives npos, and adding 1 wraps it to 0, which leaves an
    // empty text.
    return text.substr(0, text.find_last_not_of(kBlanks) + 1);
}
} // namespace

bool BootConfigData::LoadFile(const char* const* arguments, size_t count, const char* path)
{
    FILE* file = fopen(path, "rb");
    if (!file)
        return false;
    const long size = fseek(file, 0, SEEK_END) == 0 ? ftell(file) : -1;
    char stackBuffer[kStackBufferSize];
    char* buffer = nullptr;
    // The closing null needs a byte too: 1998 bytes still fit the stack, 1999 go to the heap. A
    // failed seek, size query or allocation leaves `buffer` null, and the result is false.
    if (size >= 0)
        buffer = size_t(size) < kStackBufferSize ? stackBuffer : static_cast<char*>(malloc(size_t(size) + 1));
    if (buffer)
    {
        rewind(file);
        // The null goes where reading really stopped, so a short read gives a shorter text.
        buffer[fread(buffer, 1, size, file)] = '\0';
        Parse(arguments, count, buffer);
    }
    fclose(file);
    if (buffer != stackBuffer)
        free(buffer);
    return buffer != nullptr;
}

void BootConfigData::Parse(const char* const* arguments, size_t count, const char* text)
{
    constexpr string_ref kByteOrderMark = "\xEF\xBB\xBF";
    Clear();
    string_ref rest = text;
    if (rest.starts_with(kByteOrderMark))
        rest.remove_prefix(kByteOrderMark.size());
    for (;;)
    {
        rest = rest.substr(rest.find_first_not_of(kWhiteSpace));
        if (rest.empty())
            break;
        const string_ref key = WithoutBlanksBehind(TakeUntil(rest, "=\n\v\f\r"));
        // A key without "=" is kept without a value. From "a = b c" and "quiet" on the next line
        // come `a` with the value "b c" and `quiet` with none. The line break still in `rest` is
        // skipped as white space in the next round.
        if (rest.empty() || rest[0] != '=')
        {
            Append(key, string_ref());
            continue;
        }
        rest.remove_prefix(1);
        const string_ref line = TakeUntil(rest, kLineBreaks);
        const string_ref value = line.substr(line.find_first_not_of(kBlanks));
        Append(key, WithoutBlanksBehind(value));
    }
    AddArguments(arguments, count);
}

void BootConfigData::AddCommandLineArgs(const char* const* arguments, size_t count)
{
    Clear();
    AddArguments(arguments, count);
}

void BootConfigData::AddArguments(const char* const* arguments, size_t count)
{
    string_ref key = "";
    for (size_t i = 0; i < count; ++i)
    {
        const char* argument = arguments[i];
        if (argument && IsOption(argument))
        {
            key = argument + 1;
            // Drops the values from the file or from an earlier use of the option. The arguments
            // behind it are then appended: "-mode x y" gives `mode` the values x and y, and a
            // later "-mode z" leaves only z.
            Set(key, string_ref());
        }
        else
        {
            Append(key, argument);
        }
    }
}

void BootConfigData::Append(string_ref key, string_ref value)
{
    if (!key.data())
        return;
    Entry* entry = FindOrAdd(key);
    if (!value.data())
        return;
    Value** link = &entry->firstValue;
    // Goes to the end, so that values keep their order and the index in GetValue counts from the
    // oldest.
    while (*link)
        link = &(*link)->next;
    *link = AllocateRecord(value, &Value::text);
}

void BootConfigData::Set(string_ref key, string_ref value)
{
    if (!key.data())
        return;
    Entry* entry = FindOrAdd(key);
    // The new value may be one of the old ones.
    Value* replacement = value.data() ? AllocateRecord(value, &Value::text) : nullptr;
    ClearValues(entry);
    entry->firstValue = replacement;
}

const char* BootConfigData::GetValue(string_ref key, size_t index) const
{
    // A missing key, a key without values and an index past the last value all give null.
    const Entry* entry = Find(key);
    const Value* value = entry ? entry->firstValue : nullptr;
    for (; value && index != 0; --index)
        value = value->next;
    return value ? value->text : nullptr;
}

BootConfigData::Entry* BootConfigData::Find(string_ref key) const
{
    for (Entry* entry = m_FirstEntry; entry; entry = entry->next)
        if (core::EqualsIgnoringCase(key, entry->key))
            return entry;
    return nullptr;
}

BootConfigData::Entry* BootConfigData::FindOrAdd(string_ref key)
{
    if (Entry* entry = Find(key))
        return entry;
    // New keys go to the end as well. Find has run before, so no two entries differ only in case.
    Entry** link = &m_FirstEntry;
    while (*link)
        link = &(*link)->next;
    return *link = AllocateRecord(key, &Entry::key);
}

void BootConfigData::Clear()
{
    while (Entry* entry = m_FirstEntry)
    {
        // The next entry is read before this one is freed, and the values go first, since only the
        // entry points to them.
        m_FirstEntry = entry->next;
        ClearValues(entry);
        free(entry);
    }
}

void BootConfigData::ClearValues(Entry* entry)
{
    while (Value* value = entry->firstValue)
    {
        entry->firstValue = value->next;
        free(value);
    }
}

BootConfigData* BootConfig::GetGlobalData()
{
    return &s_GlobalData;
}

bool LoadBootConfig(const char* const* arguments, size_t count, const char* format, ...)
{
    char path[4096];
    va_list formatArguments;
    va_start(formatArguments, format);
    core::VFormatBuffer(path, sizeof(path), format, formatArguments);
    va_end(formatArguments);
    return s_GlobalData.LoadFile(arguments, count, path);
}

bool HasBootConfigKey(string_ref key)
{
    return s_GlobalData.HasKey(key);
}

const char* GetBootConfigValue(string_ref key, size_t index)
{
    return s_GlobalData.GetValue(key, index);
}

bool BootConfigValueEquals(string_ref key, const char* text)
{
    const char* value = s_GlobalData.GetValue(key);
    // Compares just the first value; a key that has none equals nothing.
    return value && core::EqualsIgnoringCase(value, text);
}
