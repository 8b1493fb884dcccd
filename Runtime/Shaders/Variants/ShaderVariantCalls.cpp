/*
 * Binds the script calls of shader variant collections and of shader warm-up to native code. The
 * collection's own methods are bound as they are. Warm-up for a script's own mesh layout goes
 * through GetFormat first, which turns an array of attribute descriptions into a vertex format.
 */
#include "Runtime/Export/CreateForScript.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/Mesh/VertexAttributes.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/Variants/ShaderVariantCollection.h"
#include "Runtime/Shaders/Variants/ShaderWarmup.h"

// Macros, because the names of the calls below are made by joining string literals, as in
// COLLECTION "::Clear".
#define COLLECTION "QuarnEngine.ShaderVariantCollection"
#define WARMUP "QuarnEngine.Experimental.Rendering.ShaderWarmup"

namespace
{
using Collection = ShaderVariantCollection;

/// The meshes that a script is going to draw.
struct ScriptingWarmupSetup
{
    // May be null, which gives a format without channels.
    ScriptingArrayPtr attributes; ///< of VertexAttributeDescriptor
};

/// Each stream has its channels in the order given. What no vertex can have is left out.
const VertexFormat& GetFormat(const ScriptingWarmupSetup& setup)
{
    constexpr int32_t kMostComponents = 4;
    VertexChannelLayout layout;
    // Bytes used so far in each stream, and so the offset of the next channel there.
    uint32_t sizes[VertexData::kMaxStreams] = {};
    const size_t count = setup.attributes ? GetScriptingArrayLength(setup.attributes) : 0;
    for (size_t i = 0; i < count; ++i)
    {
        const auto& attribute = GetScriptingArrayElements<VertexAttributeDescriptor>(setup.attributes)[i];
        // The values come from a script and can be anything. Cast to unsigned, a negative number
        // becomes a huge one, so a single comparison covers both ends before the values serve as
        // indexes.
        const bool isPossible = uint32_t(attribute.attribute) < kShaderChannelCount &&
                                uint32_t(attribute.stream) < std::size(sizes) &&
                                GetVertexFormatSize(uint32_t(attribute.format)) != 0 && attribute.dimension > 0 &&
                                attribute.dimension <= kMostComponents;
        // Of several descriptions for one attribute, the first possible one counts.
        if (!isPossible || layout.channels[attribute.attribute].IsPresent())
            continue;
        ChannelInfo& channel = layout.channels[attribute.attribute];
        uint32_t& size = sizes[attribute.stream];
        // For example, a channel of three 4-byte floats that comes first in its stream gets offset
        // 0, and the next channel there starts at 12.
        channel = {uint8_t(attribute.stream), uint8_t(size), VertexAttributeFormat(attribute.format),
                   uint8_t(attribute.dimension)};
        size += channel.GetSize();
    }
    return *GetMeshVertexFormatManager().GetVertexFormat(layout);
}

void WarmupShader(Shader* shader, const ScriptingWarmupSetup& setup)
{
    if (shader)
        WarmupShaders({&shader, 1}, GetFormat(setup));
}

void WarmupShaderFromCollection(Collection* collection, Shader* shader, const ScriptingWarmupSetup& setup)
{
    // Only the collection is checked here: WarmUpShader itself returns early for a shader that is
    // null or not in the collection.
    if (collection)
        collection->WarmUpShader(shader, GetFormat(setup));
}

// The constructor takes the function that makes the bindings. Nothing else here refers to the
// object.
const CoreInternalCalls s_Calls(
    []
    {
        BindProperty<&Collection::GetShaderCount>(COLLECTION, "shaderCount");
        BindProperty<&Collection::GetVariantCount>(COLLECTION, "variantCount");
        BindProperty<&Collection::GetWarmedUpVariantCount>(COLLECTION, "warmedUpVariantCount");
        BindProperty<&Collection::IsWarmedUp>(COLLECTION, "isWarmedUp");
        BindInternalCall<&Collection::AddVariant>(COLLECTION "::AddVariant");
        BindInternalCall<&Collection::RemoveVariant>(COLLECTION "::RemoveVariant");
        BindInternalCall<&Collection::ContainsVariant>(COLLECTION "::ContainsVariant");
        BindInternalCall<&Collection::Clear>(COLLECTION "::Clear");
        BindInternalCall<&Collection::WarmUp>(COLLECTION "::WarmUp");
        BindInternalCall<&Collection::WarmUpProgressively>(COLLECTION "::WarmUpProgressively");
        BindInternalCall(COLLECTION "::Internal_Create",
                         [](ScriptingObjectPtr wrapper) { CreateForScript<Collection>(wrapper, ""); });
        // Only where shaders are compiled is anybody told what is wrong with a variant.
        BindInternalCall(COLLECTION "/ShaderVariant::CheckShaderVariant",
                         [](Shader*, int32_t, ScriptingArrayPtr) { return core::string(); });

        BindInternalCall<&WarmupShader>(WARMUP "::WarmupShader_Injected");
        BindInternalCall<&WarmupShaderFromCollection>(WARMUP "::WarmupShaderFromCollection_Injected");
    });
} // namespace
