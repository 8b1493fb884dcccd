/*
 * Writes the per-object values of one render node twice, once in a layout of floats and once with
 * halves where a property permits them, and compares the two component by component. Lay builds
 * each layout and notes where every property begins, and Block reads the values back from there.
 * The other test inverts object matrices that are flat or hold numbers that aren't finite.
 */
#include "Runtime/Math/HalfFloat.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/ScriptableRendering/Batches/PerDrawBlockWriter.h"
#include "Runtime/Transform/TransformHierarchy.h"
#include "Tests/Support/RenderingSystem.h"

#include <cmath>
#include <cstring>
#include <gtest/gtest.h>

namespace
{
struct Block
{
    // The offset is in bytes, while the component counts on through all vectors of the property:
    // number 5 is the y of the second one.
    float ReadValue(const PerDrawProperty& property, int32_t offset, uint32_t component) const
    {
        if (layout.usesHalf && property.mayBeHalf)
            return HalfToFloat(Read<uint16_t>(size_t(offset) + component * sizeof(uint16_t)));
        return Read<float>(size_t(offset) + component * sizeof(float));
    }
    template <class T>
    T Read(size_t offset) const
    {
        T value;
        memcpy(&value, bytes + offset, sizeof(value));
        return value;
    }

    PerDrawLayout layout;
    int32_t offsets[40] = {}; // of the properties
    alignas(16) uint8_t bytes[2048] = {};
};

/// With all that shaders can know.
void Lay(Block& block, bool usesHalf)
{
    block.layout.usesHalf = usesHalf;
    int32_t end = 0;
    for (size_t i = 0; const PerDrawProperty& property : GetPerDrawProperties())
    {
        PerDrawLayout::Group& group = block.layout.groups[property.group];
        // A size of zero marks the first property of a group, which begins at the next multiple of
        // 16: after an end of 8 that is 16. The size taken below is right only while the
        // properties of a group follow one another in the list.
        if (!group.size)
            group.offset = end = (end + 15) / 16 * 16;
        block.offsets[i++] = end;
        end += int32_t(property.vectorCount) * (usesHalf && property.mayBeHalf ? 8 : 16);
        group.size = end - group.offset;
    }
    block.layout.size = end;
}
} // namespace

TEST(PerDrawBlockTest, HalfLayoutsTellTheSame)
{
    const RenderingSystem system;
    SharedObjectRef<SharedRendererScene> scene(NewWithLabel<SharedRendererScene>(kMemRenderer, kMemRenderer));
    scene->Release();
    scene->lightProbes.Init();
    for (ReflectionProbeSample& sample : scene->defaultReflection.samples)
        sample.decodeValues = Vector4f(34.5F, 2.2F, -0.1F, 1e-5F);
    for (const uint32_t light : {4U, 2U, 3U})
        scene->lightsOfNodes.entries.push_back({light, 1});
    for (const uint32_t offset : {0U, 3U})
        scene->lightsOfNodes.offsets.push_back(offset);
    RenderNode& node = scene->renderNodes.AddNode();
    node.worldMatrix.SetScale({-1, 2, 3});
    node.transformType = kTransformTypeNegativeScale;

    RendererDrawingSettings settings = {.perObjectData = ~uint32_t(kPerObjectShadowMask | kPerObjectLightmaps),
                                        .mainLightIndex = -1};
    BatchBindings bindings;
    for (GfxTextureParam& texture : bindings.perDrawTextures)
        texture.textureSlot = -1;
    Block full, half;
    for (Block* block : {&full, &half})
    {
        Lay(*block, block == &half);
        PerDrawBlockWriter writer({scene.Get(), &settings, 0});
        writer.BeginPass(block->layout, bindings);
        ASSERT_LE(writer.GetBlockSize(), sizeof(block->bytes));
        writer.FillPerDrawBlock(node, 0, kLightProbesAmbient, block->bytes, nullptr);
    }
    for (size_t i = 0; const PerDrawProperty& property : GetPerDrawProperties())
    {
        for (uint32_t component = 0; component < property.vectorCount * 4; ++component)
        {
            const float value = full.ReadValue(property, full.offsets[i], component);
            const float rounded = half.ReadValue(property, half.offsets[i], component);
            // A half keeps 11 significant bits, so 2.2 becomes 2.19921875, well within 2.2 / 1024.
            // The fixed 1e-7 is for values as small as 1e-5, where halves lie about 6e-8 apart.
            // Equality is asked first because infinity minus infinity is not a number and would
            // fail.
            EXPECT_TRUE(rounded == value || std::abs(rounded - value) <= std::abs(value) / 1024 + 1e-7F)
                << property.name.GetName() << " " << component << ": " << rounded << " for " << value;
        }
        ++i;
    }
}

/// Also where a game brings a pipeline of its own. Scripts may leave broken numbers there, too.
TEST(PerDrawBlockTest, FlatThingsHaveNormals)
{
    Matrix4x4f flat, inverse;
    flat.SetTRS({3, 4, 5}, Quaternionf::kIdentity, {2, 1, 0});
    InvertObjectMatrix(flat, inverse);
    // Normals are transformed by the rows of the inverse. A scale of 0 leaves nothing to invert in
    // z, yet this row must still be a direction.
    EXPECT_EQ(inverse.GetRow(2).GetXYZ(), Vector3f(0, 0, 1));
    for (const float nothing : {std::nanf(""), INFINITY})
    {
        flat.Get(0, 2) = nothing;
        InvertObjectMatrix(flat, inverse); // whatever comes out
    }
}
