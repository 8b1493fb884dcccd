/*
 * Packs a Metal shader into bytes, and reads back from Metal source what its entry function
 * expects. FindMetalFunction gives the entry's name; MetalDeclarations takes that name, cuts out
 * the parameter list and collects constant buffers, buffers, textures and vertex inputs from it,
 * following structure names back into the source. All reading is done with regular expressions
 * rather than a parser, so it depends on the declarations having the expected shape.
 */
#include "GameData/MetalProgram.h"

#include "GameData/ByteWriter.h"

#include <algorithm>
#include <map>
#include <regex>
#include <stdexcept>

namespace GameData
{

std::string MetalProgram::Bytes() const
{
    // Indexed by version, which must be 0 to 5. All twelve words are written below and then cut to
    // this size: version 2 keeps nine, version 3 adds flags, version 4 colorMask.
    constexpr uint32_t kHeaderSizes[] = {32, 32, 36, 40, 44, 48};
    const uint32_t headerSize = kHeaderSizes[version];
    // The 1 is for the zero byte after the name: version 3 with a name of 5 characters gives 40 +
    // 5 + 1 = 46.
    const uint32_t sourceOffset = headerSize + uint32_t(function.size()) + 1;
    ByteWriter header;
    for (const uint32_t word :
         {0xF00DCAFEu, headerSize, version, sourceOffset, 0u, 0u, 0u, 0u, 0u, flags, colorMask, 0u})
        header.U32(word);
    return header.Bytes().substr(0, headerSize) + function + '\0' + source;
}

/// Making one takes longer than using it.
static const std::regex& GetRegex(const std::string& pattern)
{
    // One map per thread needs no lock. A std::map keeps its elements in place when others are
    // added, which matters because ReadStructure asks for new patterns while a match iterator
    // still points to an earlier one.
    thread_local std::map<std::string, std::regex> regexes;
    const auto place = regexes.find(pattern);
    return place != regexes.end() ? place->second : regexes.emplace(pattern, pattern).first->second;
}

static std::string Find(const std::string& text, const std::string& pattern, const std::string& what)
{
    std::smatch match;
    if (!std::regex_search(text, match, GetRegex(pattern)))
        throw std::runtime_error("a Metal text lacks its " + what);
    return match[1];
}

std::string FindMetalFunction(const std::string& source, const std::string& kind)
{
    // In "vertex Output main0(" this finds "main0". The return type must be a single word, and the
    // first match wins.
    return Find(source, "(?:^|\\n)" + kind + "\\s+\\w+\\s+(\\w+)\\s*\\(", kind + " function");
}

template <class Function>
static void ForEachMatch(const std::string& text, const char* pattern, const Function& function)
{
    for (std::sregex_iterator match(text.begin(), text.end(), GetRegex(pattern)), end; match != end; ++match)
        function(*match);
}

static MetalDeclarations::ConstantBuffer ReadStructure(const std::string& source, const std::string& name)
{
    struct Layout
    {
        uint32_t rows, columns, size;
        bool isInteger = false;
    };
    static const std::map<std::string, Layout> layouts = {
        {"float", {1, 1, 4}},       {"float2", {1, 2, 8}},     {"float3", {1, 3, 16}},
        {"float4", {1, 4, 16}},     {"float4x4", {4, 4, 64}},  {"int", {1, 1, 4, true}},
        {"int4", {1, 4, 16, true}}, {"uint", {1, 1, 4, true}}, {"uint4", {1, 4, 16, true}}};
    MetalDeclarations::ConstantBuffer buffer = {};
    ForEachMatch(Find(source, "struct " + name + "\\s*\\{([^}]*)\\}", "structure " + name),
                 "(\\w+)\\s+(\\w+)(?:\\[(\\d+)\\])?\\s*;",
                 [&](const std::smatch& field)
                 {
                     const uint32_t count = field[3].matched ? std::stoul(field[3]) : 0;
                     const auto place = [&](uint32_t size)
                     {
                         // A float at 0 followed by a float2 puts the latter at (4 + 8 - 1) / 8 *
                         // 8 = 8. Larger types align to 16 at most.
                         const uint32_t alignment = std::min(size, 16U);
                         const uint32_t offset = (buffer.size + alignment - 1) / alignment * alignment;
                         buffer.size = offset + std::max(count, 1U) * size;
                         return offset;
                     };
                     const auto layout = layouts.find(field[1]);
                     if (layout == layouts.end())
                     {
                         // A type that isn't in the table is taken for a structure of the same
                         // source; if there is none, Find throws.
                         const MetalDeclarations::ConstantBuffer inner = ReadStructure(source, field[1]);
                         buffer.structures.push_back({field[2], count, place(inner.size), inner.size, inner.values});
                         return;
                     }
                     const auto& [rows, columns, size, isInteger] = layout->second;
                     buffer.values.push_back({field[2], isInteger, rows, columns, count, place(size)});
                 });
    buffer.size = (buffer.size + 15) / 16 * 16;
    return buffer;
}

MetalDeclarations::MetalDeclarations(const std::string& source, const std::string& function)
{
    // Runs to the last ")" before the body's "{", so the brackets in attributes such as buffer(0)
    // don't end the list early.
    const std::string parameters = Find(source, "\\b" + function + "\\s*\\(([^{]*)\\)", "function " + function);
    ForEachMatch(parameters, "constant\\s+(\\w+)\\s*&\\s*(\\w+)\\s*\\[\\[\\s*buffer\\((\\d+)\\)",
                 [&](const std::smatch& match)
                 {
                     ConstantBuffer& buffer = constantBuffers.emplace_back(ReadStructure(source, match[1]));
                     buffer.name = match[2];
                     buffer.binding = std::stoul(match[3]);
                 });
    ForEachMatch(parameters, "device\\s+\\w+\\s*\\*\\s*(\\w+)\\s*\\[\\[\\s*buffer\\((\\d+)\\)",
                 [&](const std::smatch& match) { buffers.emplace_back(match[1], std::stoul(match[2])); });
    // Read before the textures, which look up their sampler by name: "samplerFoo" belongs to
    // texture "Foo". A texture without one gets -1.
    std::map<std::string, int32_t> samplers;
    ForEachMatch(parameters, "sampler\\s+sampler(\\w+)\\s*\\[\\[\\s*sampler\\((\\d+)\\)",
                 [&](const std::smatch& match) { samplers[match[1]] = std::stoi(match[2]); });
    static const std::map<std::string, uint32_t> dimensions = {{"2d", 2}, {"3d", 3}, {"cube", 4}, {"2d_array", 5}};
    ForEachMatch(parameters, "(?:texture|depth)(\\w+)<\\w+>\\s+(\\w+)\\s*\\[\\[\\s*texture\\((\\d+)\\)",
                 [&](const std::smatch& match)
                 {
                     const auto sampler = samplers.find(match[2]);
                     textures.push_back({match[2], uint32_t(std::stoul(match[3])),
                                         sampler == samplers.end() ? -1 : sampler->second, dimensions.at(match[1])});
                 });
    // The place in this list is the number stored for an input, so the order must stay: TEXCOORD0
    // is 4.
    static const char* const channels[] = {"POSITION",  "NORMAL",    "TANGENT",      "COLOR",       "TEXCOORD0",
                                           "TEXCOORD1", "TEXCOORD2", "TEXCOORD3",    "TEXCOORD4",   "TEXCOORD5",
                                           "TEXCOORD6", "TEXCOORD7", "BLENDWEIGHTS", "BLENDINDICES"};
    std::smatch input;
    // Without a stage_in parameter, inputs stays empty. This returns from the constructor, so
    // other reading has to come before it.
    if (!std::regex_search(parameters, input, GetRegex("(\\w+)\\s+\\w+\\s*\\[\\[\\s*stage_in")))
        return;
    ForEachMatch(Find(source, "struct " + input.str(1) + "\\s*\\{([^}]*)\\}", "structure " + input.str(1)),
                 "(\\w+)\\s*\\[\\[\\s*attribute\\((\\d+)\\)",
                 [&](const std::smatch& field)
                 {
                     const auto* const channel = std::ranges::find(channels, field.str(1));
                     if (channel == std::end(channels))
                         throw std::runtime_error("a Metal text has an unknown input " + field.str(1));
                     inputs.emplace_back(uint32_t(channel - channels), std::stoul(field[2]));
                 });
}

} // namespace GameData
