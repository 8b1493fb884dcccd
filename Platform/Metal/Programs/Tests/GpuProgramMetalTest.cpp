#include "GameData/MetalProgram.h"
#include "Platform/Metal/Draws/MetalDrawCaches.h"
#include "Programs.metal.h"
#include "Runtime/GfxDevice/GpuProgramParameters.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/MetalDevice.h"

#include <gmock/gmock.h>
#include <thread>

using GameData::MetalProgram;
using testing::HasSubstr;

namespace
{
class GpuProgramMetalTest : public testing::Test, protected JobThreads
{
protected:
    MetalDevice m_Metal;
    GfxDeviceMetal& m_Device = m_Metal.device;

    GpuProgramMetal* Create(uint32_t type, const std::string& bytes)
    {
        GpuProgramCreationRecord record;
        return Create(type, bytes, record);
    }
    GpuProgramMetal* Create(uint32_t type, const std::string& bytes, GpuProgramCreationRecord& record)
    {
        dynamic_array<uint8_t> code;
        code.assign(bytes.begin(), bytes.end());
        GpuProgram* const program = m_Device.CreateGpuProgram(type, code, record);
        m_Programs.push_back(program);
        return static_cast<GpuProgramMetal*>(program);
    }
    GpuProgramMetal* CreateVertex(uint32_t channels)
    {
        GpuProgramCreationRecord record;
        record.vertexInputs.channels = channels;
        record.vertexInputs.slots[kChannelPosition] = 0;
        record.vertexInputs.slots[kChannelTexCoord0] = 3;
        record.vertexInputs.slots[kChannelColor] = 5;
        return Create(23, MetalProgram{"Place", kProgramsShader}.Bytes(), record);
    }
    MetalPipelineKey MakeKey(GpuProgramMetal* vertex, GpuProgramMetal* fragment, Gpu::PixelFormat format)
    {
        MetalPipelineKey key;
        key.vertexProgram = vertex;
        key.fragmentProgram = fragment;
        key.fragmentProgramNumber = fragment->GetNumber();
        key.blendState = m_Device.CreateBlendState({});
        key.vertexBufferBase = 2;
        key.topologyClass = 3;
        AttachmentFormatKey formats;
        formats.colorFormats[0] = uint16_t(format);
        formats.colorCount = 1;
        key.attachmentFormats = m_Device.GetDrawCaches().attachmentFormats.RegisterAttachmentFormat(formats);
        std::fill_n(key.strides, std::size(key.strides), MetalPipelineKey::kNoStream);
        return key;
    }

    std::vector<GpuProgram*> m_Programs;
    ~GpuProgramMetalTest() override
    {
        for (GpuProgram* program : m_Programs)
            m_Device.DestroyGpuProgram(program);
    }
};
} // namespace

TEST_F(GpuProgramMetalTest, ReadsHeadersOfAllVersions)
{
    for (uint32_t version = 0; version <= 5; ++version)
    {
        const GpuProgramMetal* const program = Create(
            24,
            MetalProgram{.function = "Color", .source = kProgramsShader, .version = version, .colorMask = 7}.Bytes());
        EXPECT_TRUE(program->IsSupported()) << version;
        EXPECT_EQ(program->HasFlag(kProgramFlagConstantRemap), version >= 3) << version;
        EXPECT_EQ(program->GetOutputColorMask(), version >= 4 ? 7 : ~0U) << version;
        EXPECT_TRUE(program->HasStage(kShaderFragment) && !program->HasStage(kShaderVertex));
    }
    // Very old ones: where the text begins, and the function's name
    const std::string old = std::string("\x0A\0\0\0Color\0", 10) + kProgramsShader;
    EXPECT_TRUE(Create(24, old)->IsSupported());
}

TEST_F(GpuProgramMetalTest, DamagedDataFailWithAMessage)
{
    const std::string good = MetalProgram{"Color", kProgramsShader}.Bytes();
    const auto damage = [&](size_t word, uint32_t value)
    {
        std::string bytes = good;
        memcpy(&bytes[word * 4], &value, 4);
        return bytes;
    };
    for (const std::string& bytes : {good.substr(0, 3), good.substr(0, 40), damage(1, ~0U), damage(3, ~0U),
                                     damage(1, uint32_t(good.size()) - 1), std::string("\xff\xff\xff\xff", 4)})
    {
        CapturedLog log;
        EXPECT_FALSE(Create(24, bytes)->IsSupported());
        EXPECT_THAT(log.GetText(), HasSubstr("are damaged"));
    }
    EXPECT_FALSE(Create(24, MetalProgram{"Nothing", kProgramsShader}.Bytes())->IsSupported());
    EXPECT_FALSE(Create(24, MetalProgram{"Color", "no shader"}.Bytes())->IsSupported());
}

TEST_F(GpuProgramMetalTest, ParametersKnowTheCounters)
{
    const auto create = [this](const MetalProgram& data, int32_t binding)
    {
        GpuProgramCreationRecord record;
        record.parameters.AddBufferParam("_First", 2, 1, nullptr);
        record.parameters.AddBufferParam("_Counted", binding, 1, nullptr);
        return Create(24, data.Bytes(), record);
    };
    const GpuProgramMetal* const upgraded = create({"Color", kProgramsShader}, 5 | 8 << 16);
    EXPECT_EQ(upgraded->GetCounterTable()[5], 8);

    // The old form is rewritten, and then nobody knows the text any more: only its parameters are looked at.
    const std::string old = "device char *A [[ buffer(2) ]], device char *B [[ buffer(5) ]]\n"
                            "device atomic_uint *B_counter = reinterpret_cast<device atomic_uint *> (B);\n"
                            "B_data = reinterpret_cast<device B_Type *> (reinterpret_cast<device atomic_uint *> (B) + "
                            "1);";
    const GpuProgramMetal* const program = create({.function = "Color", .source = old, .flags = 0}, 5);
    EXPECT_EQ(program->GetCounterTable()[5], 1);
    ASSERT_TRUE(program->GetParameters());
    EXPECT_EQ(program->GetParameters()->m_BufferParams[0].index, 2);
    EXPECT_EQ(program->GetParameters()->m_BufferParams[1].index, 5 | 1 << 16);
}

TEST_F(GpuProgramMetalTest, PipelinesHaveWhatTheKeySays)
{
    GpuProgramMetal* const vertex = CreateVertex(1 << kChannelPosition | 1 << kChannelColor | 1 << kChannelTexCoord0);
    GpuProgramMetal* const fragment =
        Create(24, MetalProgram{.function = "Color", .source = kProgramsShader, .colorMask = 7}.Bytes()); // no alpha
    fragment->SetName("Lamp");
    MetalPipelineKey key = MakeKey(vertex, fragment, Gpu::PixelFormat::RGBA8Unorm);
    GfxBlendState blend;
    blend.targets[0].writeMask = 9; // alpha and red
    blend.targets[0].destination = kBlendOneMinusSrcAlpha;
    blend.targets[0].operationAlpha = kBlendOpMax;
    blend.alphaToMask = true;
    key.blendState = m_Device.CreateBlendState(blend);
    VertexChannelLayout layout;
    layout.channels[kChannelPosition] = {.stream = 0, .offset = 0, .format = kVertexFloat, .dimension = 3};
    layout.channels[kChannelColor] = {.stream = 1, .offset = 4, .format = kVertexUNorm8, .dimension = 4};
    const VertexDeclaration declaration(layout);
    key.declaration = &declaration;
    key.strides[0] = 20;
    key.strides[1] = 0;

    CapturedLog log;
    Gpu::RenderPipelineState* const pipeline = vertex->GetCachedPipeline(key);
    ASSERT_TRUE(pipeline);
    EXPECT_EQ(log.TakeText(), "Missing vertex input: texcoord, dummy data will be provided\n");
    EXPECT_EQ(vertex->GetCachedPipeline(key), pipeline);
    EXPECT_EQ(log.TakeText(), "");

    const Gpu::RenderPipelineDescriptor& made = pipeline->GetDescriptor();
    EXPECT_EQ(made.label, "Lamp");
    EXPECT_FALSE(made.isAlphaToCoverageEnabled) << "there is one sample";
    const Gpu::PipelineColorAttachment& color = made.colorAttachments[0];
    EXPECT_EQ(color.writeMask, Gpu::kColorWriteMaskRed);
    EXPECT_TRUE(color.isBlendingEnabled);
    EXPECT_EQ(color.destinationRGBBlendFactor, Gpu::BlendFactor::OneMinusSourceAlpha);
    EXPECT_EQ(color.alphaBlendOperation, Gpu::BlendOperation::Max);

    const auto& attributes = made.vertexDescriptor.attributes;
    const auto& layouts = made.vertexDescriptor.layouts;
    EXPECT_EQ(attributes[0].format, Gpu::VertexFormat::Float3);
    EXPECT_EQ(attributes[0].bufferIndex, 2u);
    EXPECT_EQ(attributes[5].format, Gpu::VertexFormat::UChar4Normalized);
    EXPECT_EQ(attributes[5].offset, 4u);
    EXPECT_EQ(attributes[3].bufferIndex, 10u) << "what is missing lies behind all streams";
    EXPECT_EQ(layouts[2].stride, 20u);
    EXPECT_EQ(layouts[2].stepFunction, Gpu::StepFunction::PerVertex);
    EXPECT_EQ(layouts[3].stride, 8u);
    EXPECT_EQ(layouts[3].stepFunction, Gpu::StepFunction::Constant);
    EXPECT_EQ(layouts[10].stride, 16u);
}

TEST_F(GpuProgramMetalTest, WhatCannotBeMadeIsNotTriedAgain)
{
    GpuProgramMetal* const vertex = CreateVertex(0);
    GpuProgramMetal* const fragment = Create(24, MetalProgram{"Missing", kProgramsShader}.Bytes());
    MetalPipelineKey key = MakeKey(vertex, fragment, Gpu::PixelFormat::RGBA8Unorm);
    key.vertexBufferBase = 40;
    EXPECT_FALSE(vertex->GetCachedPipeline(key));
    EXPECT_TRUE(vertex->HasPipeline(key));
}

TEST_F(GpuProgramMetalTest, PipelinesAreMadeAheadAndNoJobOutlivesItsPrograms)
{
    GetGraphicsCaps().m_MaxAsyncPSOJobCount = 2;
    PipelineCreationQueue queue;
    GpuProgramMetal* const fragment = Create(24, MetalProgram{"Color", kProgramsShader}.Bytes());
    JobFence gate = CreateManualJobFence();
    MetalPipelineKey keys[5];
    for (MetalPipelineKey& key : keys)
    {
        key = MakeKey(CreateVertex(1 << kChannelPosition), fragment, Gpu::PixelFormat::RGBA8Unorm);
        queue.Enqueue(key, gate);
        queue.Enqueue(key, gate);
    }
    // Two are held by the gate, and the others by them. One of those goes.
    queue.Forget(keys[4].vertexProgram);
    EXPECT_FALSE(keys[0].vertexProgram->HasPipeline(keys[0]));
    EXPECT_TRUE(keys[1].vertexProgram->GetCachedPipeline(keys[1])) << "a draw is quicker";
    CompleteManualJobFence(gate);
    queue.Forget(keys[0].vertexProgram);
    EXPECT_TRUE(keys[0].vertexProgram->HasPipeline(keys[0]));
    for (int i = 0; i < 1000 && !keys[3].vertexProgram->HasPipeline(keys[3]); ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_TRUE(keys[3].vertexProgram->HasPipeline(keys[3]));
    EXPECT_FALSE(keys[4].vertexProgram->HasPipeline(keys[4]));
}
