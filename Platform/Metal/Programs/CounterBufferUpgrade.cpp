/*
 * Rewrites shader text in which a buffer's first word is its counter. The work runs in passes: cut
 * the counter declarations and note their buffers, read which binding each buffer parameter has,
 * append a parameter for each counter in a free place, and cut the statements that moved the data
 * pointer past the counter. The text is searched, not parsed, so statements must match the
 * expected spelling to the blank. The table of buffer names links the passes, and an error text
 * stops the rewrite.
 */
#include "Platform/Metal/Programs/CounterBufferUpgrade.h"

#include "Runtime/Core/Format.h"

#include <bit>
#include <map>

// Texts may be long and have no blank in them, so that each search looks for a fixed piece of the statement first, and
// then around it.

namespace
{
using core::string_ref;

/// A statement or a parameter, with the white space before it.
struct Match
{
    // Offsets into the searched text, with `end` one past the last character. Searches go on from
    // `end`, so matches never overlap.
    size_t begin = 0;
    size_t end = 0;
    // Both are views into the searched text and hold only while that text is neither changed nor
    // freed.
    string_ref name;
    string_ref second;
};

bool IsSpace(char character)
{
    // The range from tab to carriage return covers tab, line feed, vertical tab, form feed and
    // carriage return.
    return character == ' ' || (character >= '\t' && character <= '\r');
}

size_t SkipBack(string_ref text, size_t from, size_t limit, bool overSpaces)
{
    // Walks back over one run of blanks, or of other characters, and returns where the run starts.
    // It returns `from` itself when there is no such run, and never goes below `limit`.
    while (from > limit && IsSpace(text[from - 1]) == overSpaces)
        --from;
    return from;
}

size_t FindWordEnd(string_ref text, size_t from)
{
    while (from < text.size() && !IsSpace(text[from]))
        ++from;
    return from;
}

/// The word before `place`, without the ending that it must have.
bool TakeWord(string_ref text, size_t begin, size_t end, string_ref ending, string_ref& word)
{
    word = text.substr(begin, end - begin);
    // An ending with nothing before it is refused too: "_Type" fails, while "Foo_Type" gives
    // "Foo".
    if (word.size() <= ending.size() || !word.ends_with(ending))
        return false;
    word.remove_suffix(ending.size());
    return true;
}

/// "Foo = reinterpret_cast<device Foo_Type *> (reinterpret_cast<device atomic_uint *> (buffer) + 1);"
bool FindDataPointer(string_ref text, size_t from, Match& match)
{
    constexpr string_ref kCast = " = reinterpret_cast<device ";
    constexpr string_ref kCounter = " *> (reinterpret_cast<device atomic_uint *> (";
    constexpr string_ref kNext = " + 1);";
    // A candidate that doesn't fit isn't the end of the search, which resumes one character
    // further on.
    for (size_t cast = text.find(kCast, from); cast != text.npos; cast = text.find(kCast, cast + 1))
    {
        const size_t word = SkipBack(text, cast, from, false);
        const size_t type = cast + kCast.size(), typeEnd = FindWordEnd(text, type);
        // Some word must stand before the cast, but it isn't compared with anything; the name
        // comes from the type, so "Foo_Type" gives "Foo".
        if (word == cast || !TakeWord(text, type, typeEnd, "_Type", match.name) ||
            !text.substr(typeEnd).starts_with(kCounter))
            continue;
        const size_t buffer = typeEnd + kCounter.size(), bufferEnd = FindWordEnd(text, buffer);
        if (!TakeWord(text, buffer, bufferEnd, ")", match.second) || !text.substr(bufferEnd).starts_with(kNext))
            continue;
        // The white space before the statement belongs to the match, so cutting it leaves no blank
        // line. The limit `from` keeps it clear of the previous match.
        match.begin = SkipBack(text, word, from, true);
        match.end = bufferEnd + kNext.size();
        return true;
    }
    return false;
}

/// "device atomic_uint *Foo_counter = reinterpret_cast<device atomic_uint *> (Foo);"
bool FindCounter(string_ref text, size_t from, Match& match)
{
    constexpr string_ref kDeclaration = "device atomic_uint *";
    constexpr string_ref kCast = " = reinterpret_cast<device atomic_uint *> (";
    for (size_t place = text.find(kDeclaration, from); place != text.npos; place = text.find(kDeclaration, place + 1))
    {
        const size_t name = place + kDeclaration.size(), nameEnd = FindWordEnd(text, name);
        if (!TakeWord(text, name, nameEnd, "_counter", match.name) || !text.substr(nameEnd).starts_with(kCast))
            continue;
        const size_t buffer = nameEnd + kCast.size();
        const string_ref word = text.substr(buffer, FindWordEnd(text, buffer) - buffer);
        // The buffer's word runs up to the next blank and so includes the closing characters. For
        // "Foo);" the position is 3, which gives the name "Foo" and an end just behind the
        // semicolon. Position 0 would mean an empty name.
        const size_t close = word.rfind(");");
        if (close == word.npos || close == 0)
            continue;
        match.second = word.substr(0, close);
        match.begin = SkipBack(text, place, from, true);
        match.end = buffer + close + 2;
        return true;
    }
    return false;
}

/// " *Foo [[ buffer(3) ]]" or "& Foo [[ buffer(3) ]]". The second text is the number.
bool FindBufferParameter(string_ref text, size_t from, Match& match)
{
    constexpr string_ref kAttribute = " [[ buffer(";
    for (size_t place = text.find(kAttribute, from); place != text.npos; place = text.find(kAttribute, place + 1))
    {
        const size_t number = place + kAttribute.size();
        size_t numberEnd = number;
        while (numberEnd < text.size() && text[numberEnd] >= '0' && text[numberEnd] <= '9')
            ++numberEnd;
        const size_t word = SkipBack(text, place, from, false);
        // For " *Foo" the word starts at the star, and its length must exceed 1 so that a name
        // follows. For "& Foo" the word is the name itself, with the ampersand two characters
        // before it.
        const bool isPointer = word > from && text[word - 1] == ' ' && place - word > 1 && text[word] == '*';
        const bool isReference = word > from + 1 && text[word - 1] == ' ' && text[word - 2] == '&' && word < place;
        if (numberEnd == number || !text.substr(numberEnd).starts_with(") ]]") || (!isPointer && !isReference))
            continue;
        const size_t name = isReference ? word : word + 1;
        // The 4 steps over ") ]]". A pointer's name starts after its star.
        match = {word, numberEnd + 4, text.substr(name, place - name), text.substr(number, numberEnd - number)};
        return true;
    }
    return false;
}

/// Three digits are enough to see that it is too large.
uint32_t ReadNumber(string_ref digits)
{
    uint32_t number = 0;
    // Once the number has three digits the rest are ignored, so it can't overflow: "1234" is read
    // as 1, 12, 123 and stays 123.
    for (const char digit : digits)
        number = number < 100 ? number * 10 + uint32_t(digit - '0') : number;
    return number;
}

// Marks a buffer whose counter was found but whose parameter hasn't been seen yet. Real bindings
// are smaller than kMaxBufferBindings, so they can't be mistaken for it.
constexpr uint32_t kNoBinding = ~0U;
using BufferBindings = std::map<std::string, uint32_t>; // by the buffers' names

/// Returns the text without the declarations of counters, and lists their buffers.
std::string RemoveCounters(string_ref source, BufferBindings& buffers)
{
    std::string text;
    size_t done = 0;
    Match match;
    for (size_t from = 0; FindCounter(source, from, match); from = match.end)
    {
        // A counter that isn't named after its buffer stays in the text: `done` doesn't move, so
        // the next copy includes the declaration.
        if (match.name != match.second)
            continue;
        buffers.emplace(std::string(match.name.data(), match.name.size()), kNoBinding);
        text.append(source.data() + done, match.begin - done);
        done = match.end;
    }
    text.append(source.data() + done, source.size() - done);
    return text;
}

/// Returns the end of the last buffer among the entry function's parameters. `freeSlots` has a bit for each place that
/// none of them takes.
size_t ReadBindings(string_ref text, BufferBindings& buffers, uint32_t& freeSlots, core::string& error)
{
    size_t end = 0;
    // `end` is both the start of the next search and the result, so after the loop it stands
    // behind the last parameter found, or at 0 if there was none.
    for (Match match; FindBufferParameter(text, end, match); end = match.end)
    {
        const uint32_t binding = ReadNumber(match.second);
        // This must come before the shift below, which is undefined for 32 and above.
        if (binding >= Gpu::kMaxBufferBindings)
        {
            error = core::Format("[Metal] Binary Shader Upgrade Error: Buffer binding %d is out of range (max is "
                                 "%d).\n",
                                 int(binding), int(Gpu::kMaxBufferBindings));
            break;
        }
        // Buffers without a counter aren't in the table, yet their places are taken all the same.
        if (const auto found = buffers.find(std::string(match.name.data(), match.name.size())); found != buffers.end())
            found->second = binding;
        freeSlots &= ~(1U << binding);
    }
    return end;
}

/// Returns further parameters: the counters, in places that are free.
std::string BindCounters(const BufferBindings& buffers, uint32_t freeSlots, MetalCounterTable& counters,
                         core::string& error)
{
    std::string parameters;
    // The map is sorted by name, so the same text gets the same places each time.
    for (const auto& [name, binding] : buffers)
    {
        if (binding == kNoBinding)
        {
            error = core::Format("[Metal] Binary Shader Upgrade Error: '%s' has a counter, but is no parameter.\n",
                                 name.c_str());
            break;
        }
        // Must be checked before looking for the lowest bit, since counting the zeros of 0 gives
        // 32, which is no place.
        if (freeSlots == 0)
        {
            error = core::Format("[Metal] Binary Shader Upgrade Error: Failed to add counter buffers due to too "
                                 "many buffer bindings (max is %d).\nCounters in Metal are bound as separate "
                                 "buffers and they do count towards this limit.\n",
                                 int(Gpu::kMaxBufferBindings));
            break;
        }
        // Takes the lowest free place. With free bits 11000 the counter goes to buffer 3 and 10000
        // remains. The table stores the place plus one, here 4, so an entry written here is never
        // 0.
        const int slot = std::countr_zero(freeSlots);
        parameters += ",\n\t\tdevice atomic_uint* " + name + "_counter [[ buffer(" + std::to_string(slot) + ") ]]";
        counters[binding] = uint8_t(slot + 1);
        freeSlots &= freeSlots - 1;
    }
    return parameters;
}

std::string RemoveDataPointers(const std::string& text, size_t from)
{
    // The text before `from` is copied without a search. Cutting a statement whole leaves its
    // pointer at the buffer's start, where the data now begin.
    std::string result(text, 0, from);
    for (Match match; FindDataPointer(text, from, match); from = match.end)
        result.append(text, from, match.begin - from);
    result.append(text, from);
    return result;
}
} // namespace

bool UpgradeCounterBuffers(string_ref source, core::string& outText, MetalCounterTable& counters, core::string& error)
{
    // Ends the text at the first null character. Without one, `find` returns npos and the whole
    // text is kept.
    source = source.substr(0, source.find('\0'));
    Match match;
    // A text that never skips a counter word needs no rewriting: the result is false, with `error`
    // and `outText` left as they were.
    if (!FindDataPointer(source, 0, match))
        return false;
    BufferBindings buffers;
    std::string text = RemoveCounters(source, buffers);
    size_t parametersEnd = 0;
    // Without counters no parameters are needed, but the data pointers must still be cut, so the
    // search for them then starts at 0.
    if (!buffers.empty())
    {
        // Sets one bit for each place; with 4 places this would be 10000 minus 1, or 1111.
        uint32_t freeSlots = (1U << Gpu::kMaxBufferBindings) - 1;
        parametersEnd = ReadBindings(text, buffers, freeSlots, error);
        const std::string parameters = error.empty() ? BindCounters(buffers, freeSlots, counters, error) : "";
        // False also stands for failure, so callers must look at `error` to tell it from a text
        // that needed no change. The counter table may be partly filled by then.
        if (!error.empty())
            return false;
        // Each new parameter begins with a comma, so it can follow the last buffer directly.
        // Inserting may move the text, which is harmless because the table holds copies of the
        // names.
        text.insert(parametersEnd, parameters);
        parametersEnd += parameters.size();
    }
    outText = string_ref(RemoveDataPointers(text, parametersEnd));
    return true;
}
