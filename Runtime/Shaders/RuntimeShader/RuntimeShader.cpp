/*
 * Builds the usable form of a shader from its serialized one and keeps the subshaders that can
 * run. Create makes the default properties and one subshader for each stored one; Finish must
 * follow with the same source, drops those that fail, appends copies from the fallback shader and
 * removes what isn't supported. Passes borrowed that way still belong to another shader with its
 * own keyword numbering, so their entries carry an index into a list of keyword remaps, or -1 when
 * none is needed. That list has to be rebuilt when keywords change, and passes have to forget an
 * owner that goes away.
 */
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"

#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Shaders/Serialize/SerializedShader.h"
#include "Runtime/Shaders/Shader.h"

#include <algorithm>
#include <cstring>

static ProfilerMarker s_Create("ShaderFromSerializedShader", kProfilerLoading);

RuntimeShader::RuntimeShader(MemLabelId label)
    : m_SubShaders(label)
    , m_StateProperties(label)
    , m_KeywordRemaps(label)
    , m_DefaultProperties(NewWithLabel<ShaderPropertySheet>(label, label))
    , m_Dependencies(label)
    , m_Label(label)
{
    std::fill(std::begin(m_SubShaderOfPath), std::end(m_SubShaderOfPath), -1);
}

// The subshaders belong to this object alone and are deleted, copies from the fallback included.
// The property sheet is only released.
RuntimeShader::~RuntimeShader()
{
    for (SubShader* subShader : m_SubShaders)
        DeleteWithLabel(subShader, m_Label);
    m_DefaultProperties->Release();
}

static void SetDefaultProperty(ShaderPropertySheet& sheet, const SerializedProperty& property)
{
    const FastPropertyName name(property.m_Name.c_str());
    const float* const value = property.m_DefValue;
    const Vector4f vector(value[0], value[1], value[2], value[3]);
    const bool isGamma = (property.m_Flags & SerializedProperty::kFlagGamma) != 0;
    const ShaderPropertyUse numberUse = isGamma ? kShaderPropColor : kShaderPropPlain;
    switch (property.m_Type)
    {
    case kPropertyColor:
    {
        // A colour is converted unless it is flagged as being in another colour space, and the
        // gamma flag outweighs that: with both flags it is converted. Vectors and numbers are the
        // other way round, plain unless flagged as gamma.
        const bool isConverted = isGamma || (property.m_Flags & SerializedProperty::kFlagNonDefaultColorSpace) == 0;
        sheet.SetVector(name, vector, isConverted ? kShaderPropColor : kShaderPropPlain);
        break;
    }
    case kPropertyVector:
        sheet.SetVector(name, vector, numberUse);
        break;
    case kPropertyFloat:
    case kPropertyRange:
        sheet.SetFloat(name, value[0], numberUse);
        break;
    case kPropertyTexture:
        sheet.AddTextureFromDeclaration(TexturePropertyName(name), &property.m_DefTexture);
        break;
    case kPropertyInt:
    {
        int32_t integer;
        // The integer is stored as the bits of the first float, so it must be copied and not
        // converted. The bits of 1 read as a float are about 1.4e-45, which a cast would turn into
        // 0.
        memcpy(&integer, value, sizeof(integer));
        sheet.SetInt(name, integer);
        break;
    }
    default:
        break;
    }
}

// The result isn't ready for drawing yet. Its subshaders are in the order of the source, one for
// each, and Finish relies on that.
RuntimeShader* RuntimeShader::Create(const SerializedShader& source, Shader& owner)
{
    const ProfilerMarker::AutoSample sample(s_Create);
    const MemLabelId label = owner.GetMemoryLabel();
    auto* shader = NewWithLabel<RuntimeShader>(label, label);
    shader->m_Name = source.m_Name;
    // A shader that names itself as its fallback gets none, or it would append its own subshaders
    // to itself.
    if (source.m_FallbackName != source.m_Name)
        shader->m_FallbackName = source.m_FallbackName;
    for (const SerializedShaderDependency& dependency : source.m_Dependencies)
        shader->m_Dependencies.push_back({dependency.from, dependency.to});
    for (const SerializedProperty& property : source.m_PropInfo.m_Props)
        SetDefaultProperty(*shader->m_DefaultProperties, property);
    shader->m_DefaultProperties->ComputeHashes(); // materials take over the layout
    for (const SerializedSubShader& subShader : source.m_SubShaders)
    {
        shader->m_SubShaders.push_back(NewWithLabel<SubShader>(label, label));
        shader->m_SubShaders.back()->CreatePasses(subShader, owner);
    }
    return shader;
}

// Makes a shader with a single subshader that gets no passes here. There is no source, so it goes
// through neither Create nor Finish, and the selection is updated at once.
RuntimeShader* RuntimeShader::CreateDefault()
{
    auto* shader = NewWithLabel<RuntimeShader>(kMemShader, kMemShader);
    shader->m_SubShaders.push_back(NewWithLabel<SubShader>(kMemShader, kMemShader));
    shader->UpdateSubShaderSelection(nullptr);
    return shader;
}

bool RuntimeShader::Finish(const SerializedShader& source, Shader& owner)
{
    // Other shaders may look at this one meanwhile, to take passes from it.
    for (uint32_t i = 0, stored = 0; stored < source.m_SubShaders.size(); ++stored)
    {
        // `stored` walks through the source while `i` counts the subshaders that were kept. If the
        // second of three fails, it is erased and `i` stays at 1, where the third one has moved
        // to, while `stored` goes on to 2.
        if (m_SubShaders[i]->Finish(source.m_SubShaders[stored], owner, *this))
        {
            ++i;
            continue;
        }
        DeleteWithLabel(m_SubShaders[i], m_Label);
        m_SubShaders.erase(m_SubShaders.begin() + i);
    }
    // Comes after the shader's own subshaders are settled, so that borrowed ones stand behind
    // them, and before the check for support, which has to cover both.
    ResolveFallback(owner);
    CheckDependencies(owner);
    if (!m_SubShaders.empty())
        return true;

    // A shader that was stored without passes can't have lost any to the graphics card, so it
    // fails without the message.
    const bool hasPasses = std::any_of(source.m_SubShaders.begin(), source.m_SubShaders.end(),
                                       [](const SerializedSubShader& stored) { return !stored.m_Passes.empty(); });
    const bool hasGpu = GetGfxDeviceRendererType() != kGfxDeviceNull;
    if (hasGpu && !source.m_DisableNoSubshadersMessage && hasPasses)
    {
        PrintfConsole("ERROR: Shader ");
        PrintfConsole("%s shader is not supported on this GPU (none of subshaders/fallbacks are suitable)\n",
                      source.m_Name.c_str());
    }
    return false;
}

// Gives an index and not a pointer, because the remaps can move in memory when the list grows.
int32_t RuntimeShader::AddKeywordRemap(KeywordRemap remap)
{
    m_KeywordRemaps.push_back(std::move(remap));
    return int32_t(m_KeywordRemaps.size()) - 1;
}

// Gives each copied entry a remap from the keywords of the owner to those its pass was made for.
// Until then the entries hold indexes into the list of the lender, which mean nothing in this one.
// The keywords of the lender must have been merged into the owner before.
void RuntimeShader::RemapBorrowedPasses(dynamic_array<SubShader::PassEntry>& passes, const Shader& owner,
                                        const Shader& lender)
{
    const KeywordRemap toLender(owner.GetKeywordSpace(), lender.GetKeywordSpace());
    const int32_t toLenderIndex = AddKeywordRemap(toLender);
    for (SubShader::PassEntry& entry : passes)
    {
        const Shader* passOwner = entry.pass->GetOwner();
        // The pass is the lender's own and used its keywords directly, so one remap serves all
        // passes of this kind.
        if (entry.keywordRemap == -1)
            entry.keywordRemap = toLenderIndex;
        else if (passOwner) // the lender has borrowed it, too
            entry.keywordRemap = AddKeywordRemap(KeywordRemap(owner.GetKeywordSpace(), passOwner->GetKeywordSpace()));
        else
            entry.keywordRemap = AddKeywordRemap(
                toLender.Then(lender.GetRuntimeShader()->m_KeywordRemaps[entry.keywordRemap])); // its shader is gone
    }
}

// Null means that the pass takes the shader's keywords as they are. The pointer is good only until
// remaps are added or rebuilt.
const KeywordRemap* RuntimeShader::GetKeywordRemap(uint32_t subShader, uint32_t pass) const
{
    const int32_t remap = m_SubShaders[subShader]->m_Passes[pass].keywordRemap;
    return remap == -1 ? nullptr : &m_KeywordRemaps[remap];
}

// Needed after the keyword space of the owner has changed, since passes and remaps refer to
// positions in it.
void RuntimeShader::RebuildKeywordRemaps(const Shader& owner)
{
    // The old list is moved aside, so that new indexes start afresh while the entries can still
    // look up their old remaps.
    const dynamic_array<KeywordRemap> old = std::move(m_KeywordRemaps);
    for (SubShader* subShader : m_SubShaders)
        for (SubShader::PassEntry& entry : subShader->m_Passes)
        {
            const Shader* passOwner = entry.pass->GetOwner();
            if (passOwner == &owner)
                entry.pass->RebindKeywordSpace();
            if (entry.keywordRemap == -1)
                continue;
            // With a living owner the remap is made anew from both keyword spaces. Without one
            // there is no space left to compare with, so the old remap is carried over under its
            // new index.
            entry.keywordRemap =
                AddKeywordRemap(passOwner ? KeywordRemap(owner.GetKeywordSpace(), passOwner->GetKeywordSpace())
                                          : old[entry.keywordRemap]); // its own shader is gone
        }
}

// Entries borrowed by other shaders can still use these passes later. For them a pass without an
// owner is the sign to build on existing remaps. Passes that this shader has borrowed itself keep
// their owner.
void RuntimeShader::ForgetOwner(const Shader& owner)
{
    for (SubShader* subShader : m_SubShaders)
        for (const SubShader::PassEntry& entry : subShader->m_Passes)
            if (entry.pass->GetOwner() == &owner)
                entry.pass->ForgetOwner();
}

// Without a fallback the shader goes on with its own subshaders; a failure here is only logged.
void RuntimeShader::ResolveFallback(Shader& owner)
{
    if (m_FallbackName.empty())
        return;
    Shader* fallback = owner.FindShaderForDependency(m_FallbackName);
    if (!fallback)
    {
        PrintfConsole("Shader '%s': fallback shader '%s' not found\n", m_Name.c_str(), m_FallbackName.c_str());
        return;
    }
    const RuntimeShader* source = fallback->GetRuntimeShader();
    if (!source)
    {
        PrintfConsole("Shader '%s': failed to set fallback shader '%s'\n", m_Name.c_str(), m_FallbackName.c_str());
        return;
    }

    // Must come before the remaps are made, or keywords that only the fallback knows would have no
    // counterpart in the owner.
    owner.MergeKeywords(fallback->GetKeywordSpace().GetNames());
    // The list of the fallback includes what it has borrowed itself, so a chain of fallbacks needs
    // no further search here.
    for (const SubShader* subShader : source->m_SubShaders)
    {
        m_SubShaders.push_back(NewWithLabel<SubShader>(m_Label, *subShader));
        RemapBorrowedPasses(m_SubShaders.back()->m_Passes, owner, *fallback);
    }
}

void RuntimeShader::CheckDependencies(Shader& owner)
{
    for (const Dependency& dependency : m_Dependencies)
        if (!owner.FindShaderForDependency(dependency.shaderName))
            PrintfConsole("Shader '%s': dependency '%s' shader '%s' not found\n", m_Name.c_str(),
                          dependency.role.c_str(), dependency.shaderName.c_str());
    // Removal goes first, so that only passes that stay add to the state properties.
    RemoveUnsupportedSubShaders();
    for (const SubShader* subShader : m_SubShaders)
        for (const SubShader::PassEntry& entry : subShader->m_Passes)
            entry.pass->GetState().CollectPropertyIDs(*m_DefaultProperties, m_StateProperties);
}

// When a role is listed twice, the first entry wins. The string belongs to this shader; null means
// that the role is unknown.
const core::string* RuntimeShader::FindDependency(core::string_ref role) const
{
    const auto found = std::find_if(m_Dependencies.begin(), m_Dependencies.end(),
                                    [role](const Dependency& dependency) { return dependency.role == role; });
    return found == m_Dependencies.end() ? nullptr : &found->shaderName;
}

void RuntimeShader::RemoveUnsupportedSubShaders()
{
    // Goes backwards, because erasing moves the later subshaders down: those have been checked
    // already, and the ones still to come keep their index.
    for (uint32_t i = GetSubShaderCount(); i-- > 0;)
        if (!m_SubShaders[i]->RemoveUnsupportedPasses(m_Name.c_str()))
        {
            DeleteWithLabel(m_SubShaders[i], m_Label);
            m_SubShaders.erase(m_SubShaders.begin() + i);
        }
    // The hints below are for a shader that names a fallback and still ends up with nothing.
    if (!m_SubShaders.empty() || m_FallbackName.empty())
        return;
    PrintfConsole("WARNING: Shader ");
    PrintfConsole("Unsupported: '%s' - All subshaders removed\n", m_Name.c_str());
    PrintfConsole("WARNING: Shader ");
    PrintfConsole("Did you use #pragma only_renderers and omit this platform?\n");
    PrintfConsole("WARNING: Shader ");
    PrintfConsole("If subshaders removal was intentional, you may have forgotten turning Fallback off?\n");
}

// Covers borrowed passes as well, so a shader doesn't depend on its fallback being prepared first.
void RuntimeShader::PrepareStateObjects(uint32_t key, const PropertyValueSources& properties)
{
    for (const SubShader* subShader : m_SubShaders)
        for (const SubShader::PassEntry& entry : subShader->m_Passes)
            entry.pass->GetState().CreateDeviceStates(key, properties);
}
