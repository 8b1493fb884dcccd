/*
 * Tests the container that holds an effect's values as words, with curves, objects and graphics
 * buffers kept beside them. The tests set values in one container, copy some to the other by type,
 * and check what survives when a value is set again or its source goes away. Both containers begin
 * with eight words, and textures and buffers are made on a null device.
 */
#include "Modules/VFX/Data/VFXValueContainer.h"

#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/NullGfxDevice.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ObjectSystem.h"

#include <gtest/gtest.h>

namespace
{
struct VFXValueContainerTest : testing::Test, ObjectSystem
{
    VFXValueContainerTest()
    {
        // Starts from default capabilities, so that no test depends on what an earlier one has
        // set.
        GetGraphicsCaps() = GraphicsCaps();
        SetGfxDevice(&device);
        values.ResizeWords(8, kVFXNoIndex);
        others.ResizeWords(8, kVFXNoIndex);
    }
    ~VFXValueContainerTest() override
    {
        // Objects go while the device is still set. The containers follow, and the device itself
        // last, as members are destroyed in reverse order.
        DestroyAllObjects();
        SetGfxDevice(nullptr);
    }

    NullGfxDevice device{kMemGfxDevice};
    CapturedLog log;
    VFXValueContainer values, others;
};
} // namespace

TEST_F(VFXValueContainerTest, KeepsWhatWordsHaveNoRoomFor)
{
    AnimationCurve curve;
    EXPECT_EQ(values.GetAnimationCurve(0), nullptr);
    values.Set(0, curve);
    const uint32_t word = *values.GetWords(0);
    EXPECT_TRUE(word & VFXValueContainer::kHasChanged);
    curve.AddKeyWithTangents(0, 3);
    values.Set(0, curve);
    // Setting a curve again reuses its entry, so the word, with the flag kHasChanged still in it,
    // is the same while the curve behind it is new.
    EXPECT_EQ(*values.GetWords(0), word); // in the same place
    EXPECT_EQ(values.GetAnimationCurve(0)->Evaluate(0), 3);

    Texture2D& texture = *Texture2D::Create();
    values.SetObject(1, texture.GetInstanceID());
    VFXSkinnedMeshCache* const cache = values.GetSkinnedMeshCache(1);
    // The 7 marks the cache: it outlives setting the same object again, but another object, here
    // none, resets the frames to kVFXNoIndex.
    cache->frames[0][0] = 7;
    values.SetObject(1, texture.GetInstanceID());
    EXPECT_EQ(values.GetSkinnedMeshCache(1)->frames[0][0], 7u);
    values.SetObject(1, 0);
    EXPECT_EQ(values.GetSkinnedMeshCache(1)->frames[0][0], kVFXNoIndex);
    EXPECT_EQ(values.GetObjectEntry(1).object, nullptr);
}

TEST_F(VFXValueContainerTest, CopiesValuesOfEachType)
{
    *others.GetWords(0) = 0x101;
    // The arguments are the destination, the source, the type and the container to read from. A
    // boolean arrives as exactly 1, even when its word was 0x101.
    values.CopyValue(0, 0, kVFXValueBoolean, others);
    EXPECT_EQ(*values.GetWords(0), 1u);
    others.Set(0, Vector3f(1, 2, 3));
    values.CopyValue(1, 0, kVFXValueFloat3, others);
    EXPECT_EQ(values.Get<Vector3f>(1), Vector3f(1, 2, 3));
    Texture2D& texture = *Texture2D::Create();
    others.SetObject(0, texture.GetInstanceID());
    // Words 1 to 3 hold the vector, so the texture goes to word 4.
    values.CopyValue(4, 0, kVFXValueTexture2D, others);
    EXPECT_EQ(values.GetObjectEntry(4).object, &texture);
    EXPECT_EQ(log.GetText(), "");
    // No value type has the number 17. Copying it and asking for its size are both errors, so the
    // message is there twice.
    values.CopyValue(0, 0, 17, others);
    EXPECT_EQ(GetVFXValueTypeSize(17), kVFXNoIndex);
    EXPECT_EQ(log.GetText(), "Invalid value type: 17\nInvalid value type: 17\n");
}

TEST_F(VFXValueContainerTest, HoldsBuffersThatScriptsDestroy)
{
    auto* buffer = NewWithLabel<GraphicsBuffer>(kMemUtility, 3, 8, kGfxBufferVertex, kGfxBufferModeImmutable);
    values.SetGraphicsBuffer(0, buffer);
    others.CopyValue(4, 0, kVFXValueGraphicsBuffer, values);
    EXPECT_EQ(others.GetGraphicsBuffer(4).GetBufferID(), buffer->GetBufferID());

    // The device buffer goes first, then the test's own reference. From here on the object is
    // reached only through the containers, which still know its count of 3 but no longer find a
    // device buffer.
    buffer->ReleaseDeviceBuffer();
    buffer->Release();
    EXPECT_EQ(others.GetGraphicsBuffer(4).GetBufferID(), kNoGfxBufferID);
    EXPECT_EQ(others.GetGraphicsBuffer(4).GetCount(), 3u);
    others.SetGraphicsBuffer(4, nullptr);
    // An empty place gives an entry with a count of 0 rather than null, and the other container
    // keeps its buffer.
    EXPECT_EQ(others.GetGraphicsBuffer(4).GetCount(), 0u);
    EXPECT_EQ(values.GetGraphicsBuffer(0).GetStride(), 8u);
}
