#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/NullGfxDevice.h"
#include "Runtime/Graphics/SharedMeshRenderingData.h"

#include <gtest/gtest.h>

TEST(GraphicsBufferTest, LeavesOthersBuffersToThem)
{
    GetGraphicsCaps() = GraphicsCaps();
    NullGfxDevice device(kMemGfxDevice);
    SetGfxDevice(&device);
    GfxBufferDesc desc;
    desc.size = 96;
    desc.stride = 24;
    desc.target = kGfxBufferVertex;
    GfxBuffer* const vertices = device.CreateAndInitBuffer(desc, nullptr);
    auto* mesh = NewWithLabel<SharedMeshRenderingData>(kMemGeometry, kMemGeometry);
    mesh->vertexBuffers[1] = vertices;
    {
        mesh->AddRef();
        const GraphicsBuffer ofMesh = GraphicsBuffer::WrapMeshBuffer(*mesh, 1);
        const GraphicsBuffer external = GraphicsBuffer::WrapExternalBuffer(*vertices);
        EXPECT_EQ(ofMesh.GetCount(), 4u);
        EXPECT_TRUE(ofMesh.IsValid());
        mesh->Release(); // the mesh has new buffers
        EXPECT_FALSE(ofMesh.IsValid());
        EXPECT_TRUE(external.IsValid());
    }
    EXPECT_EQ(device.GetBufferCount(), 0u);
    SetGfxDevice(nullptr);
}

TEST(GraphicsBufferTest, StaysBehindWithoutTheDevicesBuffer)
{
    GetGraphicsCaps() = GraphicsCaps();
    NullGfxDevice device(kMemGfxDevice);
    SetGfxDevice(&device);
    auto* buffer = NewWithLabel<GraphicsBuffer>(kMemUtility, 4, 4, kGfxBufferVertex, kGfxBufferModeImmutable);
    const SharedObjectRef<GraphicsBuffer> ofEffect(buffer);

    buffer->ReleaseDeviceBuffer(); // a script destroys it
    buffer->Release();
    EXPECT_EQ(device.GetBufferCount(), 0u);
    EXPECT_FALSE(ofEffect->IsValid());
    EXPECT_EQ(ofEffect->GetBufferID(), kNoGfxBufferID);
    EXPECT_EQ(ofEffect->GetCount(), 4u);
    ofEffect->SetData("abc", 4, 0);
    SetGfxDevice(nullptr);
}
