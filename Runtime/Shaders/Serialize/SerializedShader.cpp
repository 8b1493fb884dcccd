/*
 * Turns the numbers in a shader that was just read into parameter names and keyword sets, and back
 * again before writing. Parameters carry a number from their pass's m_NameIndices; keywords carry
 * a place in the shader's own list or, in old data, a number from m_NameIndices too. On reading,
 * the keyword space is emptied and filled again, and the sets of the variants are bound to it. On
 * writing, the numbers are made anew from names and sets, which must belong to the space that is
 * passed in.
 */
#include "Runtime/Shaders/Serialize/SerializedShader.h"

#include "Runtime/Core/HashMap.h"
#include "Runtime/Shaders/Keywords/LocalKeywordSpace.h"

void SerializedShader::RegisterDeclaredKeywords(LocalKeywordSpace& space) const
{
    // Flags may be fewer than names: a keyword without them is added as overridable and not
    // dynamic.
    for (size_t i = 0; i < m_KeywordNames.size(); ++i)
    {
        const uint8_t flags = i < m_KeywordFlags.size() ? m_KeywordFlags[i] : 0;
        const uint16_t keyword = space.FindOrAdd(m_KeywordNames[i], (flags & kKeywordNotOverridable) == 0);
        if ((flags & kKeywordDynamic) != 0 && keyword != LocalKeywordSpace::kNoKeyword)
            space.SetDynamic(keyword);
    }
}

namespace
{
// Names of parameters

template <class Visitor>
void VisitParameters(SerializedProgramParameters& parameters, Visitor visit)
{
    // The lists run from left to right, so AssignNameIndices, which numbers names as it meets
    // them, gives equal parameters equal numbers.
    const auto visitAll = [&](auto&... lists) { (std::for_each(lists.begin(), lists.end(), visit), ...); };
    visitAll(parameters.m_VectorParams, parameters.m_MatrixParams, parameters.m_TextureParams, parameters.m_UAVParams,
             parameters.m_ConstantBuffers);
    for (SerializedConstantBuffer& buffer : parameters.m_ConstantBuffers)
    {
        visitAll(buffer.m_VectorParams, buffer.m_MatrixParams, buffer.m_StructParams);
        for (StructParameter& structure : buffer.m_StructParams)
            visitAll(structure.m_VectorMembers, structure.m_MatrixMembers);
    }
    visitAll(parameters.m_ConstantBufferBindings, parameters.m_BufferParams);
}

using NameTable = core::hash_map<int32_t, const core::string*>;

/// If two names have the same number, the first one counts.
NameTable BuildNameTable(const SerializedPass& pass)
{
    // The table points at the keys in m_NameIndices, so that map must stay unchanged while it is
    // used. The map is sorted by name: if "_A" and "_B" both have 3, then 3 means "_A".
    NameTable names(kMemTempAlloc);
    for (const auto& [name, index] : pass.m_NameIndices)
        names.insert(index, &name);
    return names;
}

void ResolveNames(SerializedProgramParameters& parameters, const NameTable& names)
{
    VisitParameters(parameters,
                    [&names](SerializedParameter& parameter)
                    {
                        const auto name = names.find(parameter.m_NameIndex);
                        // With -1 or an unknown number, the parameter keeps the name it had.
                        if (parameter.m_NameIndex != -1 && name != names.end())
                            parameter.m_Name = *name->second;
                    });
}

void AssignNameIndices(SerializedProgramParameters& parameters, std::map<core::string, int32_t>& names)
{
    // The size is taken before the name goes in, and a known name keeps its number: from an empty
    // map, "_A", "_B", "_A" get 0, 1, 0.
    VisitParameters(
        parameters, [&names](SerializedParameter& parameter)
        { parameter.m_NameIndex = names.try_emplace(parameter.m_Name, int32_t(names.size())).first->second; });
}

// --- Keywords ---

/// Stored numbers are places among the keyword names, of which some may be the same.
class KeywordResolver
{
public:
    // The names must be in the space already, as Find adds none. With the names A, B, A, the
    // places 0 and 2 both lead to A's number.
    KeywordResolver(const dynamic_array<core::string>& names, const LocalKeywordSpace& space) : m_Space(space)
    {
        m_Numbers.reserve(names.size());
        for (const core::string& name : names)
            m_Numbers.push_back(space.Find(name));
    }

    void Resolve(const dynamic_array<uint16_t>& indices, ShaderKeywordSet& set) const
    {
        // The set needs its space before keywords are enabled in it. Places past the end of the
        // list, or without a keyword in the space, are left out.
        set.BindToSpace(m_Space);
        for (const uint16_t index : indices)
            if (index < m_Numbers.size() && m_Numbers[index] != LocalKeywordSpace::kNoKeyword)
                set.Enable(m_Numbers[index]);
    }

private:
    const LocalKeywordSpace& m_Space;
    dynamic_array<uint16_t> m_Numbers{kMemTempAlloc};
};

void ResolvePass(SerializedPass& pass, const KeywordResolver& keywords)
{
    // The numbers hold for one pass only, so each pass gets its own table.
    const NameTable names = BuildNameTable(pass);
    for (SerializedProgram& program : pass.m_Programs)
    {
        ResolveNames(program.m_CommonParameters, names);
        keywords.Resolve(program.m_SerializedKeywordStateMask, program.m_KeywordStateMask);
        for (SerializedSubProgram& variant : program.m_SubPrograms)
        {
            ResolveNames(variant.m_Parameters, names);
            keywords.Resolve(variant.m_KeywordIndices, variant.m_Keywords);
        }
        for (auto& tier : program.m_PlayerSubPrograms)
            for (SerializedPlayerSubProgram& variant : tier)
                keywords.Resolve(variant.m_KeywordIndices, variant.m_Keywords);
    }
}

/// Old shaders don't list their keywords: the variants name them, like parameters.
void ResolveLegacyPass(SerializedPass& pass, LocalKeywordSpace& space)
{
    const NameTable names = BuildNameTable(pass);
    const auto resolveKeywords = [&](SerializedSubProgram& variant)
    {
        // The space still grows during this round, so the set covers just the keywords known so
        // far, until WidenLegacyKeywords.
        variant.m_Keywords.BindToSpace(space);
        for (size_t i = 0; i < variant.m_KeywordIndices.size(); ++i)
        {
            const auto name = names.find(variant.m_KeywordIndices[i]);
            if (name == names.end())
                continue;
            // Overridable keywords come first: with a count of 2 and the numbers 7, 9, 4, the
            // names of 7 and 9 are added as overridable, that of 4 is not.
            const bool isOverridable = i < variant.m_GlobalKeywordIndexCount;
            const uint16_t keyword = space.FindOrAdd(*name->second, isOverridable, variant.m_Keywords);
            if (keyword != LocalKeywordSpace::kNoKeyword)
                variant.m_Keywords.Enable(keyword);
        }
    };
    for (SerializedProgram& program : pass.m_Programs)
    {
        ResolveNames(program.m_CommonParameters, names);
        for (SerializedSubProgram& variant : program.m_SubPrograms)
        {
            ResolveNames(variant.m_Parameters, names);
            resolveKeywords(variant);
        }
    }
}

/// Called once all keywords are known: all of them choose among the variants.
void WidenLegacyKeywords(SerializedPass& pass, const LocalKeywordSpace& space)
{
    for (SerializedProgram& program : pass.m_Programs)
    {
        program.m_KeywordStateMask.BindToSpace(space);
        program.m_KeywordStateMask.EnableAll();
        for (SerializedSubProgram& variant : program.m_SubPrograms)
            variant.m_Keywords.ResizeToSpace(space);
    }
}

void StoreKeywordIndices(const ShaderKeywordSet& set, dynamic_array<uint16_t>& indices)
{
    // The space's own numbers go out unchanged. They fit because PrepareForWrite stores the
    // space's names as the list they refer to.
    indices.clear();
    for (const uint16_t keyword : set)
        indices.push_back(keyword);
}

void PreparePassForWrite(SerializedPass& pass)
{
    // Names left over would upset numbering by size: with one old name under 1, the first new name
    // would get 1 as well.
    pass.m_NameIndices.clear();
    for (SerializedProgram& program : pass.m_Programs)
    {
        AssignNameIndices(program.m_CommonParameters, pass.m_NameIndices);
        StoreKeywordIndices(program.m_KeywordStateMask, program.m_SerializedKeywordStateMask);
        for (SerializedSubProgram& variant : program.m_SubPrograms)
        {
            AssignNameIndices(variant.m_Parameters, pass.m_NameIndices);
            StoreKeywordIndices(variant.m_Keywords, variant.m_KeywordIndices);
        }
        for (auto& tier : program.m_PlayerSubPrograms)
            for (SerializedPlayerSubProgram& variant : tier)
                StoreKeywordIndices(variant.m_Keywords, variant.m_KeywordIndices);
    }
}

template <class Visitor>
void VisitPasses(SerializedShader& shader, Visitor visit)
{
    for (SerializedSubShader& subShader : shader.m_SubShaders)
        for (SerializedPass& pass : subShader.m_Passes)
            visit(pass);
}
} // namespace

void SerializedShader::ResolveNamesAndKeywords(LocalKeywordSpace& space)
{
    space.Clear();
    if (m_HasKeywordNames)
    {
        // This must come before the resolver is made, since its constructor looks the names up
        // once and would find none in an empty space.
        RegisterDeclaredKeywords(space);
        const KeywordResolver keywords(m_KeywordNames, space);
        VisitPasses(*this, [&](SerializedPass& pass) { ResolvePass(pass, keywords); });
        return;
    }
    space.AddStereoKeywords();
    VisitPasses(*this, [&](SerializedPass& pass) { ResolveLegacyPass(pass, space); });
    // A second round is needed, as the last pass may still add keywords that the sets of the first
    // one have to cover.
    VisitPasses(*this, [&](SerializedPass& pass) { WidenLegacyKeywords(pass, space); });
}

void SerializedShader::PrepareForWrite(const LocalKeywordSpace& space)
{
    VisitPasses(*this, &PreparePassForWrite);
    // The stored numbers now refer to m_KeywordNames, even if the shader came from old data, so
    // resolving it again must take the path for declared keywords.
    m_HasKeywordNames = true;
    m_KeywordNames = space.GetNames();
    m_KeywordFlags.clear();
    // Each flag byte has the same place as its keyword's name. One that is dynamic and not
    // overridable gets 1 | 2 = 3.
    for (uint32_t keyword = 0; keyword < space.GetKeywordCount(); ++keyword)
        m_KeywordFlags.push_back((space.GetOverridableKeywords().IsEnabled(keyword) ? 0 : kKeywordNotOverridable) |
                                 (space.GetDynamicKeywords().IsEnabled(keyword) ? kKeywordDynamic : 0));
}
