/*
 * Builds the stored objects for visual effects: an asset, its renderer, the component that plays
 * it, and the manager with its compute shaders. The asset and the component are nearly bare: their
 * lists are empty, and the nested descriptions serve to give the layout of the elements. Both use
 * PropertySheet, each with its own form of entry. AddVFXManager joins the rest: it reads the
 * shaders from a folder, adds them to the data and lets the manager refer to them.
 */
#include "GameData/VisualEffects.h"

#include "GameData/ComputeShader.h"
#include "GameData/DataFolder.h"
#include "GameData/EngineValues.h"
#include "GameData/SceneComponents.h"

#include <algorithm>

namespace GameData
{

namespace
{
// kNone stands where an unsigned index points at nothing. Signed indices use -1 for this, which
// has the same bits.
constexpr uint32_t kVector = 0x200000, kNone = 0xFFFFFFFF;

// Makes an empty list with the given element as its pattern. The element's name is replaced by
// "data", so the patterns below are made with empty names.
Field List(std::string name, Field element)
{
    element.name = "data";
    return Sequence(std::move(name), "vector", std::move(element), {});
}

Field Indices(std::string name)
{
    return List(std::move(name), UInt("", 0));
}

// Has no name yet: List gives it one, and Task does so itself where a mapping is a plain member.
Field Mapping()
{
    return Struct("", "VFXMapping", {String("nameId", ""), Int("index", -1)});
}

// Shared by the buffers of the GPU and the CPU, so a change here alters the layout of both.
Field Layout()
{
    return List("layout", Struct("", "VFXLayoutElementDesc",
                                 {String("name", ""), Int("type", 0),
                                  Struct("offset", "VFXLayoutOffset",
                                         {UInt("bucket", 0), UInt("structure", 0), UInt("element", 0)})}));
}

// Takes a name because it is used in two ways: as the member "desc" of a temporary buffer, and as
// a list's element, where List replaces the name.
Field GPUBuffer(std::string name)
{
    return Struct(std::move(name), "VFXGPUBufferDesc",
                  {Int("type", 0), UInt("size", 0), Layout(), UInt("capacity", 0), UInt("stride", 0)});
}

// The container and the list inside it are both called m_Expressions. The four data fields are
// separate members whose names include the brackets, not a list. The three flags are aligned
// together, after the last.
Field Expressions()
{
    return Struct("m_Expressions", "VFXExpressionContainer",
                  {List("m_Expressions", Struct("", "Expression",
                                                {Int("op", 0), Int("valueIndex", -1), Int("data[0]", 0),
                                                 Int("data[1]", 0), Int("data[2]", 0), Int("data[3]", 0)})),
                   UInt("m_MaxCommonExpressionsIndex", kNone), UInt("m_ConstantBakeCurveCount", 0),
                   UInt("m_ConstantBakeGradientCount", 0), UInt("m_DynamicBakeCurveCount", 0),
                   UInt("m_DynamicBakeGradientCount", 0), Bool("m_NeedsLocalToWorld", false),
                   Bool("m_NeedsWorldToLocal", false), Bool("m_NeedsMainCamera", false).Align(),
                   Int("m_NeededMainCameraBuffers", 0)});
}

/// `entry` makes a field's entry of its "m_Value".
template <class Entry>
Field PropertySheet(Entry entry)
{
    // One field for each kind of value, in stored order. The values are only patterns, as the
    // lists made from them are empty.
    const std::pair<const char*, Field> fields[] = {
        {"m_Float", Float("", 0)},
        {"m_Vector2f", Vector2("", {}, kVector)},
        {"m_Vector3f", Vector3("", {}, kVector)},
        {"m_Vector4f", Vector4("", {}, kVector)},
        {"m_Uint", UInt("", 0)},
        {"m_Int", Int("", 0)},
        {"m_Matrix4x4f", Matrix4x4("", {})},
        {"m_AnimationCurve", AnimationCurve("", {})},
        {"m_Gradient", Gradient("", {{{0, {1, 1, 1}}, {1, {1, 1, 1}}}, {{0, 1}, {1, 1}}})},
        {"m_NamedObject", Reference("", "Object", {})},
        {"m_Bool", Bool("", false)}};
    std::vector<Field> sheet;
    for (const auto& [name, value] : fields)
    {
        // The table is constant, so each value is copied before it is renamed and moved into its
        // entry. Aligning matters for small values such as the one in m_Bool, after which the next
        // field would otherwise begin at an uneven place.
        Field stored = value;
        stored.name = "m_Value";
        sheet.push_back(Struct(name, "VFXField", {List("m_Array", entry(std::move(stored).Align()))}));
    }
    return Struct("m_PropertySheet", "VFXPropertySheetSerializedBase", std::move(sheet));
}

// Puts together the asset's m_Infos. The local patterns come first because each is used as the
// element of a list or as a member further down.
Field Infos()
{
    const Field temporary = Struct("", "VFXTemporaryGPUBufferDesc", {GPUBuffer("desc"), UInt("frameCount", 0)});
    const Field cpuBuffer = Struct("", "VFXCPUBufferDesc",
                                   {UInt("capacity", 0), UInt("stride", 0), Layout(),
                                    Struct("initialData", "VFXCPUBufferData", {Indices("data")})});
    const Field event =
        Struct("", "VFXEventDesc",
               {String("name", ""), Indices("playSystems"), Indices("stopSystems"), Indices("initSystems")});
    const Field rendererSettings =
        Struct("m_RendererSettings", "VFXRendererSettings",
               {Int("motionVectorGenerationMode", 0), Int("shadowCastingMode", 0),
                Bool("receiveShadows", false).Align(), Int("reflectionProbeUsage", 0), Int("lightProbeUsage", 0)});
    // Here the index of an expression comes before the value. The entries in VisualEffect begin
    // with the value and follow it with a name and a flag, which is why PropertySheet takes a
    // function.
    const auto entry = [](Field value) {
        return Struct("", "VFXEntryExpressionValue", {UInt("m_ExpressionIndex", kNone), std::move(value)});
    };
    return Struct("m_Infos", "VisualEffectInfo",
                  {rendererSettings, Int("m_CullingFlags", 3), Int("m_UpdateMode", 0),
                   Float("m_PreWarmDeltaTime", 0.05F), UInt("m_PreWarmStepCount", 0),
                   String("m_InitialEventName", "OnPlay"), Int("m_InstancingMode", 0), UInt("m_InstancingCapacity", 64),
                   Expressions(), PropertySheet(entry), List("m_ExposedExpressions", Mapping()),
                   List("m_Buffers", GPUBuffer("")), List("m_TemporaryBuffers", temporary),
                   List("m_CPUBuffers", cpuBuffer), List("m_Events", event), Int("m_InstancingDisabledReason", 0),
                   UInt("m_RuntimeVersion", 35), UInt("m_CompilationVersion", 5)});
}

Field Task()
{
    // The mapping is a member here and not an element of a list, so no call to List names it.
    Field mapping = Mapping();
    mapping.name = "mapping";
    const Field temporary =
        Struct("", "VFXMappingTemporary",
               {std::move(mapping), UInt("pastFrameIndex", 0), Bool("perCameraBuffer", false).Align()});
    return Struct("", "VFXTaskDesc",
                  {Int("type", 0), List("buffers", Mapping()), List("temporaryBuffers", temporary),
                   List("values", Mapping()), List("params", Mapping()), Reference("processor", "NamedObject", {}),
                   UInt("instanceSplitIndex", 0)});
}
} // namespace

// Makes an asset that has a name but no systems, events or buffers. The system pattern holds lists
// of tasks, which hold lists of mappings, so the layout is complete although no element exists.
StoredObject VisualEffectAsset(const std::string& name)
{
    const Field split = Struct("", "VFXInstanceSplitDesc", {Indices("values")});
    const Field system = Struct("", "VFXSystemDesc",
                                {Int("type", 0), Int("flags", 0), UInt("capacity", 0), UInt("layer", kNone),
                                 String("name", ""), List("buffers", Mapping()), List("values", Mapping()),
                                 List("tasks", Task()), List("instanceSplitDescs", split)});
    return {.classID = 2058629509,
            .className = "VisualEffectAsset",
            .fields = {String("m_Name", name, 0x80001), Infos(), List("m_Systems", system)}};
}

StoredObject VFXRenderer()
{
    std::vector<Field> fields = RendererFields();
    // The shared renderer fields are all kept, in their order, except the materials.
    std::erase_if(fields, [](const Field& field) { return field.name == "m_Materials"; });
    return {.classID = 73398921, .className = "VFXRenderer", .fields = std::move(fields)};
}

StoredObject VisualEffect(ObjectRef asset)
{
    const auto entry = [](Field value)
    {
        return Struct("", "VFXEntryExposed",
                      {std::move(value), String("m_Name", "").Align(), Bool("m_Overridden", false).Align()});
    };
    // m_InitialEventNameOverriden is aligned by itself, while the two bytes after m_StartSeed
    // share one alignment. Names go into the type tree and its hash, so the spelling of that field
    // must stay as it is. The initial event is the same "OnPlay" as in the asset.
    return {.classID = 2083052967,
            .className = "VisualEffect",
            .fields = {Reference("m_Asset", "VisualEffectAsset", asset), String("m_InitialEventName", "OnPlay").Align(),
                       UInt8("m_InitialEventNameOverriden", 0, 0x100).Align(), UInt("m_StartSeed", 0),
                       UInt8("m_ResetSeedOnPlay", 1, 0x100), UInt8("m_AllowInstancing", 1, 0x800100).Align(),
                       PropertySheet(entry)}};
}

// All references are empty here, and AddVFXManager fills some of them by name. The longest time
// step, 0.05, equals three fixed steps of 1/60. The path ID is always 20, so one file can hold
// only one such manager.
StoredObject DefaultVFXManager()
{
    return {.classID = 937362698,
            .className = "VFXManager",
            .fields = {Reference("m_IndirectShader", "ComputeShader", {}),
                       Reference("m_CopyBufferShader", "ComputeShader", {}),
                       Reference("m_SortShader", "ComputeShader", {}),
                       Reference("m_StripUpdateShader", "ComputeShader", {}), String("m_RenderPipeSettingsPath", ""),
                       Float("m_FixedTimeStep", 1.0F / 60), Float("m_MaxDeltaTime", 0.05F), Float("m_MaxScrubTime", 30),
                       UInt("m_CompiledVersion", 0), UInt("m_RuntimeVersion", 0),
                       Reference("m_RuntimeResources", "MonoBehaviour", {}), UInt("m_BatchEmptyLifetime", 300)},
            .pathID = 20};
}

// Joins the kernels of several files into one shader. They keep the order of the files, and within
// a file the order in which they were read, so a kernel's position in the shader depends on the
// list given.
static StoredObject ReadKernels(const std::string& name, const std::filesystem::path& folder,
                                const std::vector<std::string>& files)
{
    std::vector<ComputeKernel> kernels;
    // Names come without their ending, which is added here: "Sort" is read from "Sort.compute".
    for (const std::string& file : files)
        for (ComputeKernel& kernel : ReadComputeFile(folder / (file + ".compute")))
            kernels.push_back(std::move(kernel));
    return ComputeShader(name, kernels);
}

// Reads every shader at once from the folder, which must hold a file for each name listed.
// Changing the order of names within a list moves the kernels of that shader.
EffectShaders::EffectShaders(const std::filesystem::path& folder)
    : indirect(ReadKernels("VFXFillIndirectArgs", folder, {"IndirectArgs"}))
    , copyBuffer(ReadKernels(
          "VFXCopyBuffer", folder,
          {"CopyBuffer", "CopyStructBuffer", "CopyCounts", "CopyPairCounts", "InitDeadList", "ZeroInit", "InitBounds"}))
    , sort(ReadKernels("VFXSort", folder, {"Sort", "Merge"}))
    , stripUpdate(ReadKernels("VFXUpdateStrips", folder, {"Strips"}))
{
}

// Call it once for a DataFolder: each call adds its shaders again and appends another manager with
// the same path ID.
void AddVFXManager(DataFolder& data, const std::filesystem::path& shaderFolder)
{
    const EffectShaders shaders(shaderFolder);
    StoredObject manager = DefaultVFXManager();
    // The first pair is written out to give the type for the others in braces. The pointers avoid
    // copying shaders into the list. A shader must be added before the manager can refer to it,
    // since its path ID is taken from the object that Add returns.
    for (const auto& [field, shader] : {std::pair("m_IndirectShader", &shaders.indirect),
                                        {"m_CopyBufferShader", &shaders.copyBuffer},
                                        {"m_SortShader", &shaders.sort}})
        manager[field] = ObjectRef{1, data.managerAssets.Add(*shader).pathID};
    // Comes last because the manager is moved away and could not be given references through this
    // variable afterwards.
    data.managers.push_back(std::move(manager));
}

} // namespace GameData
