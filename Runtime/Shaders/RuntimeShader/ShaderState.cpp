/*
 * Turns a pass's serialized fixed-function settings into state objects of the device, and holds
 * the shader programs that draw with them. Init stores each setting as a constant or a property
 * name; CollectPropertyIDs then notes the names, and AppendPropertyValues yields the bytes that
 * tell materials apart. CreateDeviceStates resolves the settings against property values and
 * appends the result, under a key, to a linked list that GetDeviceStates searches. One thread
 * appends to that list while others may read it, and entries are freed only on destruction.
 * Changing a setting later doesn't alter entries already made.
 */
#include "Runtime/Shaders/RuntimeShader/ShaderState.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/PropertyValueRef.h"
#include "Runtime/Shaders/Programs/ShaderProgram.h"
#include "Runtime/Shaders/Serialize/SerializedShader.h"

#include <algorithm>
#include <cmath>

namespace
{
bool IsDynamic(FastPropertyName name)
{
    return (name.index & FastPropertyName::kKindMask) == 0;
}

// Without a name the constant counts. Otherwise a float property wins over an integer one of the
// same name, the same order of lookup as in AppendPropertyValues.
float GetValue(const ShaderStateValue& value, const PropertyValueSources& properties)
{
    if (value.name.index == FastPropertyName::kNone)
        return value.value;
    const PropertyValueRef found = properties.Find(value.name, kShaderPropFloat);
    if (found.source != PropertyValueRef::kNotFound)
        return *static_cast<const float*>(found.data);
    return float(*static_cast<const int32_t*>(properties.Find(value.name, kShaderPropInt).data));
}

/// Materials may hold anything, infinity included.
int32_t ToInteger(float value, int32_t lowest = INT32_MIN, int32_t highest = INT32_MAX)
{
    // NaN compares false with both limits below and would reach the cast, whose result is then
    // undefined.
    if (std::isnan(value))
        return 0;
    // The limits come before the cast because converting a float that is out of range is
    // undefined. float(INT32_MAX) rounds up to 2147483648, so >= catches that value, while the
    // next smaller float, 2147483520, still fits. Fractions are cut off: 2.9 gives 2.
    return value <= float(lowest) ? lowest : value >= float(highest) ? highest : int32_t(value);
}

/// The values of a state as numbers of the device's enumerations.
struct StateReader
{
    const PropertyValueSources& properties;

    float Float(const ShaderStateValue& value) const { return GetValue(value, properties); }
    bool Bool(const ShaderStateValue& value) const { return Float(value) != 0.0F; }
    int32_t Integer(const ShaderStateValue& value) const { return ToInteger(Float(value)); }
    // Clamps to the range from 0 to `last`, so that a property cannot yield a number beyond the
    // enumeration. With `last` at 35, 40 gives 35 and -3 gives 0.
    template <class Enum>
    Enum Number(const ShaderStateValue& value, Enum last) const
    {
        return Enum(ToInteger(Float(value), 0, int32_t(last)));
    }
};

constexpr BlendOp kLastBlendOp = BlendOp(35);

GfxBlendState GetBlendState(const ShaderState& state, const StateReader& read)
{
    GfxBlendState result;
    result.separateMRTBlend = state.m_SeparateBlend;
    result.alphaToMask = read.Bool(state.m_AlphaToMask);
    // Without separate blending only the first target is filled, and the rest keep the defaults of
    // GfxBlendTarget. Init, VisitValues and IsSupported use the same range and must change
    // together with this one.
    for (int i = 0; i < (state.m_SeparateBlend ? kMaxSupportedRenderTargets : 1); ++i)
    {
        const ShaderState::BlendValues& values = state.m_Blend[i];
        GfxBlendTarget& target = result.targets[i];
        target.source = read.Number(values.source, kBlendOneMinusSrcAlpha);
        target.destination = read.Number(values.destination, kBlendOneMinusSrcAlpha);
        target.sourceAlpha = read.Number(values.sourceAlpha, kBlendOneMinusSrcAlpha);
        target.destinationAlpha = read.Number(values.destinationAlpha, kBlendOneMinusSrcAlpha);
        target.operation = read.Number(values.operation, kLastBlendOp);
        target.operationAlpha = read.Number(values.operationAlpha, kLastBlendOp);
        // The mask is clamped, not cut to its low bits: 16 gives 15 rather than 0.
        target.writeMask = read.Number(values.writeMask, uint8_t(15));
    }
    return result;
}

GfxRasterState GetRasterState(const ShaderState& state, const StateReader& read)
{
    GfxRasterState result;
    result.cullMode = read.Number(state.m_Culling, kCullBack);
    // The units become a whole number, so 1.5 gives 1, while the slope factor below keeps its
    // fraction.
    result.depthBias = read.Integer(state.m_OffsetUnits);
    result.slopeScaledDepthBias = read.Float(state.m_OffsetFactor);
    result.depthClip = read.Number(state.m_DepthClip, 1);
    result.conservative = read.Number(state.m_Conservative, 1);
    return result;
}

GfxStencilState GetStencilState(const ShaderState& state, CullMode cullMode, const StateReader& read)
{
    GfxStencilState result;
    // Unlike the enumerations, the masks keep the low eight bits of the integer: 256 gives 0 and
    // -1 gives 255.
    result.readMask = uint8_t(read.Integer(state.m_StencilReadMask));
    result.writeMask = uint8_t(read.Integer(state.m_StencilWriteMask));

    const ShaderState::StencilValues inactive;
    const auto setFace = [&](GfxStencilFace& face, const ShaderState::StencilValues& values)
    {
        // The comparison covers names as well as constants. Operations taken from a property
        // therefore count as set, even if the property happens to hold the default numbers. One
        // face that gets past this check is enough to enable the stencil.
        if (values == inactive)
            return;
        result.enabled = true;
        face.function = read.Number(values.function, kFuncAlways);
        face.passOp = read.Number(values.passOp, kStencilOpDecrementWrap);
        face.failOp = read.Number(values.failOp, kStencilOpDecrementWrap);
        face.depthFailOp = read.Number(values.depthFailOp, kStencilOpDecrementWrap);
    };
    // The operations for both faces replace those of each face that isn't culled.
    const bool hasCommon = !(state.m_Stencil == inactive);
    // With common operations and kCullBack, the front takes m_Stencil and the back keeps
    // m_StencilBack. When neither face is culled, both take m_Stencil.
    setFace(result.front, hasCommon && cullMode != kCullFront ? state.m_Stencil : state.m_StencilFront);
    setFace(result.back, hasCommon && cullMode != kCullBack ? state.m_Stencil : state.m_StencilBack);
    return result;
}
} // namespace

ShaderState::~ShaderState()
{
    // Gives back the references that InstallProgram took. Stages without a program are null.
    for (ShaderProgram* program : m_Programs)
        if (program)
            program->Release();
    // The exchange moves `entry` on to its successor before the old node is deleted, so `next`
    // isn't read from freed memory.
    for (Entry* entry = m_Entries; entry;)
        DeleteWithLabel(std::exchange(entry, entry->next), kMemShader);
}

void ShaderState::Init(const SerializedShaderState& source)
{
    const auto convert = [](const SerializedShaderFloatValue& value) -> ShaderStateValue {
        // A named value drops its serialized constant, so two values with the same property
        // compare equal whatever constants came with them.
        return {value.name.index == FastPropertyName::kNone ? value.val : 0.0F, value.name};
    };
    const auto convertStencil = [&](const SerializedStencilOp& values) -> StencilValues {
        return {convert(values.comp), convert(values.pass), convert(values.fail), convert(values.zFail)};
    };

    m_SeparateBlend = source.rtSeparateBlend;
    for (int i = 0; i < (m_SeparateBlend ? kMaxSupportedRenderTargets : 1); ++i)
    {
        const SerializedShaderRTBlendState& blend = source.rtBlend[i];
        m_Blend[i] = {convert(blend.srcBlend),       convert(blend.destBlend), convert(blend.srcBlendAlpha),
                      convert(blend.destBlendAlpha), convert(blend.blendOp),   convert(blend.blendOpAlpha),
                      convert(blend.colMask)};
    }
    m_AlphaToMask = convert(source.alphaToMask);
    m_DepthWrite = convert(source.zWrite);
    m_DepthTest = convert(source.zTest);
    m_Culling = convert(source.culling);
    m_OffsetUnits = convert(source.offsetUnits);
    m_OffsetFactor = convert(source.offsetFactor);
    m_DepthClip = convert(source.zClip);
    m_Conservative = convert(source.conservative);
    m_StencilRef = convert(source.stencilRef);
    m_StencilReadMask = convert(source.stencilReadMask);
    m_StencilWriteMask = convert(source.stencilWriteMask);
    m_Stencil = convertStencil(source.stencilOp);
    m_StencilFront = convertStencil(source.stencilOpFront);
    m_StencilBack = convertStencil(source.stencilOpBack);
    m_GpuProgramID = source.gpuProgramID;

    // Old shadow casters set an offset of their own. Today the bias of lights does that.
    const ShaderStateValue one{1.0F};
    // Only constants match, since a value with a name never equals `one`. Both offsets must be 1:
    // a shadow caster with units 1 and factor 2 keeps them.
    if (m_OffsetUnits == one && m_OffsetFactor == one &&
        source.m_Tags.tags.Get(kShaderTagLightMode) == kShaderTagShadowCaster)
        m_OffsetUnits = m_OffsetFactor = {};
}

bool ShaderState::CreateDeviceStates(uint32_t key, const PropertyValueSources& properties)
{
    // `end` walks along the links themselves and stops at the null one, either m_Entries or the
    // last entry's `next`. The new entry is complete before it is stored there, so a reader sees
    // either null or a finished entry. Two threads appending at once could both pick the same null
    // link and lose an entry.
    std::atomic<Entry*>* end = &m_Entries;
    for (Entry* entry; (entry = *end); end = &entry->next)
        if (entry->key == key)
            return false;
    *end = NewWithLabel<Entry>(kMemShader, key, ResolveDeviceStates(*GetGfxDevice(), properties));
    return true;
}

const ShaderState::DeviceStates* ShaderState::GetDeviceStates(uint32_t key) const
{
    // The head is loaded once, so the search and the fallback start from the same entry even if
    // the first one is added meanwhile. The returned pointer holds until this object is destroyed,
    // as entries don't move.
    const Entry* const first = m_Entries;
    for (const Entry* entry = first; entry; entry = entry->next)
        if (entry->key == key)
            return &entry->states;
    return first ? &first->states : nullptr;
}

ShaderState::DeviceStates ShaderState::ResolveDeviceStates(GfxDevice& device,
                                                           const PropertyValueSources& properties) const
{
    const StateReader read{properties};
    // The raster state is resolved first because the stencil state depends on the cull mode, which
    // may itself come from a property.
    const GfxRasterState raster = GetRasterState(*this, read);
    DeviceStates states;
    states.blend = device.CreateBlendState(GetBlendState(*this, read));
    states.depth = device.CreateDepthState({read.Bool(m_DepthWrite), read.Number(m_DepthTest, kFuncAlways)});
    states.raster = device.CreateRasterState(raster);
    states.stencil = device.CreateStencilState(GetStencilState(*this, raster.cullMode, read));
    return states;
}

int32_t ShaderState::GetStencilRef(const PropertyValueSources& properties) const
{
    // The reference isn't part of the stencil state object, so it has to be read separately with
    // the properties of the draw.
    return ToInteger(GetValue(m_StencilRef, properties));
}

/// All that may come from a property.
template <class Visitor>
void ShaderState::VisitValues(Visitor visit) const
{
    // A value left out of this function would not have its property collected, and materials that
    // differ only in it would append the same bytes.
    for (int i = 0; i < (m_SeparateBlend ? kMaxSupportedRenderTargets : 1); ++i)
    {
        const BlendValues& blend = m_Blend[i];
        for (const ShaderStateValue* value :
             {&blend.source, &blend.destination, &blend.sourceAlpha, &blend.destinationAlpha, &blend.operation,
              &blend.operationAlpha, &blend.writeMask})
            visit(*value);
    }
    for (const ShaderStateValue* value :
         {&m_AlphaToMask, &m_DepthWrite, &m_DepthTest, &m_Culling, &m_OffsetUnits, &m_OffsetFactor, &m_DepthClip,
          &m_Conservative, &m_StencilRef, &m_StencilReadMask, &m_StencilWriteMask})
        visit(*value);
    for (const StencilValues* values : {&m_Stencil, &m_StencilFront, &m_StencilBack})
        for (const ShaderStateValue* value :
             {&values->function, &values->passOp, &values->failOp, &values->depthFailOp})
            visit(*value);
}

void ShaderState::CollectPropertyIDs(const ShaderPropertySheet& defaults,
                                     dynamic_array<FastPropertyName>& shaderProperties)
{
    const auto addTo = [](dynamic_array<FastPropertyName>& names, FastPropertyName name)
    {
        if (!contains(names, name))
            names.push_back(name);
    };
    // The state's own list starts afresh with each call, while `shaderProperties` keeps what it
    // had and only gains names that are new to it.
    m_PropertyIDs.clear();
    m_IsPropertyDependent = false;
    VisitValues(
        [&](const ShaderStateValue& value)
        {
            if (!IsDynamic(value.name))
                return;
            uint32_t count;
            // Several values may name the same property, which is listed once. The order of first
            // visits fixes the order of bytes in AppendPropertyValues.
            addTo(m_PropertyIDs, value.name);
            addTo(shaderProperties, value.name);
            // One property that the defaults have neither as float nor as integer is enough to
            // make the whole state dependent.
            m_IsPropertyDependent |= !defaults.Find(value.name, kShaderPropFloat, count) &&
                                     !defaults.Find(value.name, kShaderPropInt, count);
        });
}

void ShaderState::AppendPropertyValues(const ShaderPropertySheet& properties, dynamic_array<uint8_t>& out) const
{
    for (const FastPropertyName name : m_PropertyIDs)
    {
        uint32_t count;
        const void* value = properties.Find(name, kShaderPropFloat, count);
        if (!value)
            value = properties.Find(name, kShaderPropInt, count);
        // Floats and 32-bit integers are both four bytes long, so one size serves either type. The
        // raw bits are appended: an integer 1 and a float 1.0 give different bytes.
        if (const auto* bytes = static_cast<const uint8_t*>(value))
            out.insert(out.end(), bytes, bytes + sizeof(float));
    }
}

// Programs, m_Conservative and m_GpuProgramID stay too, and so do the device states. Copy before
// calling CreateDeviceStates, because an entry that exists for a key isn't made again.
void ShaderState::CopyValuesFrom(const ShaderState& source)
{
    m_IsPropertyDependent = source.m_IsPropertyDependent;
    m_PropertyIDs = source.m_PropertyIDs;
    m_StencilRef = source.m_StencilRef;
    std::copy(std::begin(source.m_Blend), std::end(source.m_Blend), m_Blend);
    m_AlphaToMask = source.m_AlphaToMask;
    m_SeparateBlend = source.m_SeparateBlend;
    m_DepthWrite = source.m_DepthWrite;
    m_DepthTest = source.m_DepthTest;
    m_StencilReadMask = source.m_StencilReadMask;
    m_StencilWriteMask = source.m_StencilWriteMask;
    m_Stencil = source.m_Stencil;
    m_StencilFront = source.m_StencilFront;
    m_StencilBack = source.m_StencilBack;
}

void ShaderState::InstallProgram(ShaderType stage, ShaderProgram* program)
{
    if (!program->HasVariants())
    {
        // The flag is never cleared, so one such program rules out the pass whatever the other
        // stages install. No reference is taken and the slot stays as it was.
        m_IsUnsupported = true;
        return;
    }
    program->AddRef();
    m_Programs[stage] = program;
}

bool ShaderState::IsSupported() const
{
    if (m_IsUnsupported)
        return false;
    // If key 0 has no entry, the first one made is judged instead. Before there is any, the pass
    // passes as supported, so the answer may change once states are created.
    const DeviceStates* states = GetDeviceStates(0);
    if (!states)
        return true;

    const GraphicsCaps& caps = GetGraphicsCaps();
    // The device objects keep the description they were made from, so the checks see resolved and
    // clamped numbers, not property names.
    const GfxBlendState& blend = states->blend->sourceState;
    if ((blend.separateMRTBlend && !caps.m_HasSeparatedRenderTargetsBlend) ||
        (states->raster->sourceState.conservative && !caps.m_HasConservativeRaster))
        return false;
    const auto isSupported = [&caps](const GfxBlendTarget& target)
    {
        for (const BlendOp operation : {target.operation, target.operationAlpha})
        {
            if ((operation == kBlendOpMin || operation == kBlendOpMax) && !caps.m_HasBlendMinMax)
                return false;
            if (operation >= kBlendOpFirstLogical && operation < kBlendOpFirstAdvanced)
                return false; // no device has them
            // Advanced operations work only when colour and alpha use the same one. Since the loop
            // looks at both, an advanced operation on either side with a different one on the
            // other is rejected.
            if (operation >= kBlendOpFirstAdvanced &&
                (!caps.m_HasAdvancedBlend || target.operation != target.operationAlpha))
                return false;
        }
        return true;
    };
    return std::all_of(blend.targets, blend.targets + (blend.separateMRTBlend ? kMaxSupportedRenderTargets : 1),
                       isSupported);
}

bool ShaderState::UsesShadowKeywords() const
{
    return std::any_of(std::begin(m_Programs), std::end(m_Programs),
                       [](const ShaderProgram* program) { return program && program->UsesShadowKeywords(); });
}

void ShaderState::RebindKeywordSpace(const LocalKeywordSpace& space)
{
    for (ShaderProgram* program : m_Programs)
        if (program)
            program->RebindKeywordSpace(space);
}

void ShaderState::MarkVariantsFailed(const ShaderKeywordSet& asked, const ShaderKeywordSet& found)
{
    for (ShaderProgram* program : m_Programs)
        if (program)
        {
            // This only marks variants. Taking them out is left to RemoveFailedVariants, which
            // needs drawing to have stopped.
            program->MarkVariantFailed(asked);
            program->MarkVariantFailed(found);
        }
}

bool ShaderState::HasFailedVariants() const
{
    return std::any_of(std::begin(m_Programs), std::end(m_Programs),
                       [](const ShaderProgram* program) { return program && program->HasFailedVariants(); });
}

void ShaderState::RemoveFailedVariants()
{
    for (ShaderProgram* program : m_Programs)
        if (program)
        {
            program->RemoveFailedVariants();
            // A program that loses its last variant makes the pass unsupported for good. Unlike in
            // InstallProgram, it keeps its slot and its reference until destruction.
            m_IsUnsupported |= !program->HasVariants();
        }
}
