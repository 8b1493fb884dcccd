/*
 * Works out for each subshader whether batches can draw it and, if not, which problem and property
 * stand in the way. AnalyzeShaderBatching clears the result and runs one SubShaderAnalysis per
 * subshader, which walks through passes, stages and variants. The layout of the object's
 * properties is gathered per subshader in PerDrawAnalysis, while the material's textures, values
 * and buffer layout are shared, so they must agree across the whole shader. What is shared is
 * sorted and finished once all subshaders are through.
 */
#include "Runtime/Shaders/Batching/BatchBindings.h"
#include "Runtime/Shaders/Batching/ConstantBufferLayoutTable.h"
#include "Runtime/Shaders/Programs/ShaderProgram.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"

#include <algorithm>

namespace
{
using Parameters = GpuProgramParameters;

FastPropertyName s_PerDraw("QuarnPerDraw");
// A material's buffer may have these, even if the shader doesn't declare them as properties
FastPropertyName s_PassValue("_PassValue");
FastPropertyName s_ObjectID("_ObjectId");

/// Where the programs of one subshader have the properties of objects.
class PerDrawAnalysis
{
public:
    // The first size told is kept, and later variants have to match it. Call it before Add, which
    // refuses every offset while m_Size is still -1.
    BatchingProblem SetBufferSize(int32_t size)
    {
        if (m_Size == -1)
            m_Size = size;
        return size == m_Size ? kBatchingFine : kBuiltinBufferSizeDiffers;
    }

    // Checks one property and notes its offset. A program may leave a property out, but those that
    // have it must have it at the same offset.
    BatchingProblem Add(const Parameters::ValueParameter& value)
    {
        constexpr uint32_t kFloat = 0, kHalf = 3;
        constexpr int32_t kFullSize = 16, kHalfSize = 8;
        const PerDrawProperty* const property = FindPerDrawProperty(value.name);
        const bool isHalf = value.type == kHalf;
        if (value.type != kFloat && !isHalf)
            return kBuiltinNotFloatOrHalf;
        if (value.cols < 3)
            return kBuiltinNotFourWide;
        if (!property)
            return kBuiltinNotSupported;
        if (isHalf && !property->mayBeHalf)
            return kBuiltinMayNotBeHalf;
        // A half vector takes 8 bytes and a full one 16. Offset 24 suits a half property, as 24 %
        // 8 = 0, but not a full one, as 24 % 16 = 8.
        if (value.index % (isHalf ? kHalfSize : kFullSize) != 0)
            return isHalf ? kBuiltinNotAlignedTo8 : kBuiltinNotAlignedTo16;
        // Properties that are full in any case leave both flags alone, so they can stand beside
        // half ones.
        if (property->mayBeHalf)
            (isHalf ? m_HasHalf : m_HasFull) = true;

        const int32_t size = int32_t(property->vectorCount) * (isHalf ? kHalfSize : kFullSize);
        // Subtracting the size, instead of adding it to the index, can't overflow for a large
        // index. Four full vectors take 64 bytes, so in a buffer of 128 bytes the last offset that
        // fits is 64.
        if (value.index < 0 || value.index > m_Size - size)
            return kBuiltinOutOfBuffer;
        // The subtraction needs FindPerDrawProperty to return a pointer into the very table that
        // GetPerDrawProperties gives.
        int32_t& offset = m_Offsets[property - GetPerDrawProperties().data()];
        if (offset == -1)
            offset = value.index;
        return offset == value.index ? kBatchingFine : kBuiltinOverlaps;
    }

    /// Whole groups are filled, whichever of their properties the shader declares. They must have a place of their own.
    BatchingProblem Finish(PerDrawLayout& layout) const
    {
        // This can be told only after the last Add, since any variant may bring in the other
        // precision.
        if (m_HasHalf && m_HasFull)
            return kBuiltinsNotAllHalf;
        layout.size = m_Size;
        layout.usesHalf = m_HasHalf;
        const std::span<const PerDrawProperty> properties = GetPerDrawProperties();
        int32_t offsetInGroup = 0;
        for (size_t i = 0; i < properties.size(); ++i)
        {
            PerDrawLayout::Group& group = layout.groups[properties[i].group];
            const int32_t vectorSize = m_HasHalf && properties[i].mayBeHalf ? 8 : 16;
            // The offset starts anew whenever the group changes, so the properties of one group
            // must be neighbours in the table.
            if (i == 0 || properties[i].group != properties[i - 1].group)
                offsetInGroup = 0;
            // Counts back from the property to the start of its group. If four full vectors
            // precede it in the group and it lies at 80, the group starts at 80 - 64 = 16. Each
            // property present must lead to the same start.
            const int32_t start = m_Offsets[i] - offsetInGroup;
            offsetInGroup += vectorSize * int32_t(properties[i].vectorCount);
            group.size = offsetInGroup;
            // The group's size has grown already, because a property that no program has still
            // takes up its room.
            if (m_Offsets[i] == -1)
                continue;
            if (start < 0 || (group.offset != -1 && group.offset != start))
                return kBuiltinOverlaps;
            group.offset = start;
        }
        for (PerDrawLayout::Group& group : layout.groups)
        {
            // No program has anything of this group, so it takes no room. Its end is then -1 + 0,
            // which passes the next check even if there was no buffer and m_Size is -1.
            if (group.offset == -1)
                group.size = 0;
            if (group.offset + group.size > m_Size)
                return kBuiltinOverlaps;
            // Compares each pair once. Groups that only touch, one from 0 to 64 and the other from
            // 64 to 96, are fine, as 64 < 64 is false.
            for (const PerDrawLayout::Group* other = layout.groups; other < &group; ++other)
                if (group.size > 0 && other->size > 0 && group.offset < other->offset + other->size &&
                    other->offset < group.offset + group.size)
                    return kBuiltinOverlaps;
        }
        return kBatchingFine;
    }

private:
    struct Offsets
    {
        // Zero is a valid offset, so the values can't start with it.
        Offsets() { std::ranges::fill(values, -1); }
        int32_t& operator[](size_t i) { return values[i]; }
        int32_t operator[](size_t i) const { return values[i]; }

        // The index is a property's place in the table of GetPerDrawProperties, which therefore
        // must not have more than 40 entries.
        int32_t values[40];
    };

    int32_t m_Size = -1;
    Offsets m_Offsets; // by the properties' places in the table; -1: no program has it
    bool m_HasHalf = false;
    bool m_HasFull = false; // counts only properties that may be half
};

class SubShaderAnalysis
{
public:
    // Keeps references, so the shader, the result and the layout table must outlive it. The
    // runtime shader must exist, which AnalyzeShaderBatching checks beforehand.
    SubShaderAnalysis(const Shader& shader, ShaderBatching& result, ConstantBufferLayoutTable& materialLayout)
        : m_Material(shader.GetRuntimeShader()->GetDefaultProperties())
        , m_TextureStacks(shader.GetTextureStacks())
        , m_Result(result)
        , m_MaterialLayout(materialLayout)
    {
    }

    // A failing variant ends the walk through its own program only. The next programs are still
    // examined and add to the shared result, and when several fail, the last problem is the one
    // reported.
    SubShaderBatching Analyze(const SubShader& subShader)
    {
        bool hasPrograms = false;
        for (uint32_t i = 0; i < subShader.GetPassCount(); ++i)
            for (uint32_t stage = 0; stage < kShaderTypeCount; ++stage)
                if (const ShaderProgram* program = subShader.GetPass(i).GetState().GetProgram(ShaderType(stage)))
                {
                    hasPrograms = true;
                    m_Stage = ShaderType(stage);
                    // One that fails is enough to say why.
                    std::ranges::all_of(program->GetVariants(), [&](const ShaderSubProgram* variant)
                                        { return !variant->GetParameters() || IsFine(*variant->GetParameters()); });
                }
        const auto isGrabPass = [&](const SubShader::PassEntry& entry)
        { return entry.pass->GetType() == kPassTypeGrab; };
        // With no program, nothing has been checked and m_Problem would still say that all is
        // fine.
        if (!hasPrograms)
            Fail(kBatchingNotInitialized, {});
        if (std::ranges::any_of(subShader.GetPasses(), isGrabPass))
            Fail(kHasGrabPass, {});
        // The layout can be put together only after all variants. Its problems concern how
        // properties lie together, so they are reported with the buffer's name.
        if (m_Problem == kBatchingFine)
            if (const BatchingProblem problem = m_PerDraw.Finish(m_Layout); problem != kBatchingFine)
                Fail(problem, s_PerDraw);
        SubShaderBatching batching;
        batching.problem = m_Problem;
        // Finish may stop with the layout half filled, so it is handed on only when there is no
        // problem. Problems of the whole subshader, such as a grab pass, come without a property.
        if (m_Problem == kBatchingFine)
            batching.perDraw = m_Layout;
        else if (m_ProblemProperty != FastPropertyName())
            batching.property = m_ProblemProperty.GetName();
        return batching;
    }

private:
    // Returns false so that a check can note the problem and give up in one expression. A later
    // call replaces what an earlier one noted.
    bool Fail(BatchingProblem problem, FastPropertyName property)
    {
        m_Problem = problem;
        m_ProblemProperty = property;
        return false;
    }
    bool Check(BatchingProblem problem, FastPropertyName property)
    {
        return problem == kBatchingFine || Fail(problem, property);
    }

    // The order matters: the constant buffers bring the size that AreMatricesFine measures against
    // and the metadata that CheckInstanceData asks for. The first failure ends the chain.
    bool IsFine(const Parameters& parameters)
    {
        // Forgets the places of the previous variant. The mark is -1 because 0 is a valid place.
        std::ranges::fill(m_Places, -1);
        for (const Parameters::ValueParameter& value : parameters.m_ValueParams.values)
            if (!CheckIsForeign(value.name))
                return false;
        // BatchBindings has room for a material's textures and its constant buffer, but none for
        // buffers or writable targets that are properties of the material.
        for (const Parameters::BufferParameter& buffer : parameters.m_BufferParams)
            if (m_Material.HasProperty(buffer.name))
                return Fail(kMaterialUsesBuffer, buffer.name);
        for (const Parameters::UAVParameter& target : parameters.m_UAVParams)
            if (m_Material.HasProperty(target.name))
                return Fail(kMaterialUsesBuffer, target.name);
        return std::ranges::all_of(parameters.m_TextureParams,
                                   [&](const Parameters::TextureParameter& texture) { return IsFine(texture); }) &&
               std::ranges::all_of(parameters.m_ConstantBuffers,
                                   [&](const Parameters::ConstantBufferParameter& buffer) { return IsFine(buffer); }) &&
               AreMatricesFine(parameters) && CheckInstanceData(parameters);
    }

    /// Neither of the material nor of the object: batches don't set it.
    bool CheckIsForeign(FastPropertyName name)
    {
        if (m_Material.HasProperty(name))
            return Fail(kMaterialPropertyInOtherBuffer, name);
        return !IsBuiltinPerDrawProperty(name) || Fail(kBuiltinInOtherBuffer, name);
    }

    bool IsFine(const Parameters::TextureParameter& texture)
    {
        // BatchBindings keeps one place for each of these textures and no stage, so a second stage
        // would overwrite the place of the first. Hence one stage must have them all, throughout
        // the subshader.
        if (GetPerDrawTexture(texture.name) != kPerDrawTextureCount)
        {
            if (m_BuiltinTextureStage == kShaderNone)
                m_BuiltinTextureStage = m_Stage;
            return m_BuiltinTextureStage == m_Stage || Fail(kBuiltinTextureInSeveralStages, texture.name);
        }
        uint32_t count;
        const bool isOfMaterial = m_Material.Find(texture.name, kShaderPropTexture, count) ||
                                  m_TextureStacks.IsGeneratedProperty(texture.name);
        // The list is shared by all subshaders, so a texture found there counts only once against
        // kMostTextures. Those that aren't the material's pass without being listed.
        if (!isOfMaterial || m_Result.FindTexture(texture.name) != -1)
            return true;
        if (m_Result.textures.size() == ShaderBatching::kMostTextures)
            return Fail(kTooManyBindings, texture.name);
        m_Result.textures.push_back({texture.name, texture.dimension});
        return true;
    }

    bool IsFine(const Parameters::ConstantBufferParameter& buffer)
    {
        constexpr uint32_t kLargestBuffer = 65536; // that devices can bind
        const BatchedBuffer kind = GetBatchedBuffer(buffer.name);
        if (kind != kBatchedBufferCount && buffer.size > kLargestBuffer)
            return Fail(kind == kBatchedPerMaterial ? kMaterialBufferSizeDiffers : kBuiltinBufferSizeDiffers,
                        buffer.name);
        // AddConstant itself drops the constants of buffers without instancing metadata, so all
        // can be offered.
        for (const Parameters::ValueParameter& value : buffer.values.values)
            m_Result.metadata.AddConstant(buffer, value.name, value.index);
        if (kind == kBatchedPerDraw && !Check(m_PerDraw.SetBufferSize(int32_t(buffer.size)), buffer.name))
            return false;
        // Must precede the check of the values, since Init makes the slots that
        // IsMaterialValueFine fills through AddProperty.
        if (kind == kBatchedPerMaterial && !m_MaterialLayout.Init(int32_t(buffer.size)))
            return Fail(kMaterialBufferSizeDiffers, buffer.name);
        const auto isFine = [&](const Parameters::ValueParameter& value)
        {
            switch (kind)
            {
            // Asks the material first, so that its property is reported as misplaced and not as an
            // unsupported one of the object.
            case kBatchedPerDraw:
                return m_Material.HasProperty(value.name) ? Fail(kMaterialPropertyInOtherBuffer, value.name)
                                                          : Check(m_PerDraw.Add(value), value.name);
            case kBatchedPerMaterial:
                return IsMaterialValueFine(value);
            // Covers the other buffers that batches bind as well as those they don't know. Neither
            // may hold properties of the material or the object.
            default:
                return CheckIsForeign(value.name);
            }
        };
        return std::ranges::all_of(buffer.values.values, isFine) &&
               (kind == kBatchedBufferCount || CheckPlace(kind, buffer.bindIndex, buffer.name));
    }

    bool IsMaterialValueFine(const Parameters::ValueParameter& value)
    {
        constexpr uint32_t kMostComponents = 4;
        if (IsBuiltinPerDrawProperty(value.name))
            return Fail(kBuiltinInOtherBuffer, value.name);
        if (value.rows > kMostComponents || value.cols > kMostComponents)
            return Fail(kMaterialPropertyTypeDiffers, value.name);
        const MaterialBufferMember place = {value};
        const auto known = std::ranges::find_if(m_Result.values, [&](const MaterialBufferMember& other)
                                                { return other.place.name == value.name; });
        const bool isNew = known == m_Result.values.end();
        // Another variant or subshader had this value before. Only offset and type are compared
        // here; a different size shows in AddProperty below, which compares the size too.
        if (!isNew && (known->place.index != value.index || known->place.type != value.type))
            return Fail(kMaterialLayoutDiffers, value.name);
        if (isNew)
        {
            const ShaderPropertyType type = place.GetPropertyType();
            uint32_t count;
            // The declaration is checked once, when the value is first met. Undeclared values pass
            // if they are matrices, come from texture stacks or have one of the two names listed
            // at the top. A float may also be declared as an integer.
            if (!m_Material.HasProperty(value.name))
            {
                if (type != kShaderPropMatrix && !m_TextureStacks.IsGeneratedProperty(value.name) &&
                    value.name != s_PassValue && value.name != s_ObjectID)
                    return Fail(kMaterialPropertyNotDeclared, value.name);
            }
            else if (!m_Material.Find(value.name, type, count) &&
                     !(type == kShaderPropFloat && m_Material.Find(value.name, kShaderPropInt, count)))
                return Fail(kMaterialPropertyTypeDiffers, value.name);
        }
        if (!m_MaterialLayout.AddProperty({value.name, value.index, int32_t(place.GetSize())}))
            return Fail(kMaterialLayoutDiffers, value.name);
        // Comes last, so that the list holds only values that passed each check.
        if (isNew)
            m_Result.values.push_back(place);
        return true;
    }

    /// The object's matrices are not among the values.
    bool AreMatricesFine(const Parameters& parameters)
    {
        for (const BuiltinPerDrawMatrix matrix : {kShaderPerDrawObjectToWorld, kShaderPerDrawWorldToObject})
        {
            const Parameters::PerDrawMatrixBinding& place = parameters.m_PerDrawMatrices[matrix];
            const FastPropertyName name = GetPerDrawProperties()[matrix].name; // these two come first in that list, too
            // A negative index means that the program doesn't have the matrix.
            if (place.index < 0)
                continue;
            if (GetBatchedBuffer(place.constantBuffer) != kBatchedPerDraw)
                return Fail(kBuiltinInOtherBuffer, name);
            // Posing as an ordinary float value, the matrix goes through the same checks of
            // alignment, bounds and offset as the other properties.
            const Parameters::ValueParameter value = {
                name, place.index, 0, Parameters::kShaderParamFloat, uint8_t(place.rows), uint8_t(place.cols), 0};
            if (!Check(m_PerDraw.Add(value), name))
                return false;
        }
        return true;
    }

    bool CheckInstanceData(const Parameters& parameters)
    {
        // Without metadata constants, the place of the instance data doesn't matter.
        if (m_Result.metadata.IsEmpty())
            return true;
        return std::ranges::all_of(parameters.m_BufferParams,
                                   [&](const Parameters::BufferParameter& buffer)
                                   {
                                       return GetBatchedBuffer(buffer.name) != kBatchedInstanceData ||
                                              CheckPlace(kBatchedInstanceData, buffer.index, buffer.name);
                                   });
    }

    /// A place counts for one variant, since each may have its own.
    bool CheckPlace(BatchedBuffer buffer, int32_t place, FastPropertyName name)
    {
        constexpr int32_t kMostPlaces = 63; // that fit into six bits, besides "none"
        // BatchBindings stores the place plus 1: place 62 becomes 63, the largest number in six
        // bits, and place 63 would spill into the next stage's bits.
        if (place >= kMostPlaces)
            return Fail(kTooManyBindings, name);
        // Several names can mean the same buffer, as with kBatchedInstances, and BatchBindings
        // combines their places with OR. Places 0 and 1 would give 1 | 2 = 3, which reads as place
        // 2, so a variant must have them all at one place.
        if (m_Places[buffer] == -1)
            m_Places[buffer] = place;
        return m_Places[buffer] == place || Fail(kBindingDiffers, name);
    }

    const ShaderPropertySheet& m_Material;
    const ShaderTextureStacks& m_TextureStacks;
    ShaderBatching& m_Result;
    ConstantBufferLayoutTable& m_MaterialLayout;

    PerDrawAnalysis m_PerDraw;
    PerDrawLayout m_Layout;
    // Stays kShaderNone until a variant has one of the object's textures, then holds for the whole
    // subshader.
    ShaderType m_BuiltinTextureStage = kShaderNone;
    BatchingProblem m_Problem = kBatchingFine;
    FastPropertyName m_ProblemProperty;

    ShaderType m_Stage = kShaderNone;           // of the variant at hand
    int32_t m_Places[kBatchedBufferCount] = {}; // of its buffers
};
} // namespace

void AnalyzeShaderBatching(Shader& shader, ShaderBatching& result)
{
    // Clearing comes before the test for a runtime shader, so a shader without one is left with an
    // empty result that isn't compatible.
    result.textures.clear();
    result.values.clear();
    result.metadata.Clear();
    result.materialBufferSize = -1;
    result.isAnyCompatible = false;
    RuntimeShader* const runtime = shader.GetRuntimeShader();
    if (!runtime)
        return;
    // One table serves all subshaders, which makes a material's buffer fit each of them or be
    // reported.
    ConstantBufferLayoutTable materialLayout;
    for (uint32_t i = 0; i < runtime->GetSubShaderCount(); ++i)
    {
        SubShader& subShader = runtime->GetSubShader(i);
        SubShaderBatching batching = SubShaderAnalysis(shader, result, materialLayout).Analyze(subShader);
        // One compatible subshader is enough here; each keeps its own verdict.
        result.isAnyCompatible |= batching.IsCompatible();
        subShader.SetBatching(std::move(batching));
    }
    // Until now the values stand in the order in which the variants brought them, not in that of
    // the buffer.
    std::ranges::stable_sort(result.values, {}, [](const MaterialBufferMember& value) { return value.place.index; });
    // Stays -1 when no variant has a usable material buffer.
    result.materialBufferSize = materialLayout.GetSize();
    result.metadata.Finish();
}
