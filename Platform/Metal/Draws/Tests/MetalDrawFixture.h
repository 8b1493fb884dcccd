/*
 * Gives the draw tests a device with a small colour target, plain render states and helpers for
 * programs, buffers and reading back pixels. A test creates its programs, completes their
 * parameters, hands both to Use and then draws; GetPixel or ReadPicture shows the outcome.
 * Programs and buffers made through the helpers are kept in lists and destroyed with the fixture.
 * Both property sheets are passed on by Use, so a test changes a value by writing to the material
 * and applying it again.
 */
#pragma once

#include "Draws.metal.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/GpuProgramParameters.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/Image.h"
#include "Tests/Support/MetalDevice.h"

#include <gmock/gmock.h>

/// Draws into an image of 8 by 8 pixels.
class MetalDrawFixture : public testing::Test
{
protected:
    using Pixel = std::array<int, 4>;

    MetalDrawFixture()
    {
        constexpr RenderSurfaceDesc kDesc = {.width = 8, .height = 8, .format = kFormatRGBA8_UNorm};
        m_Target.color[0] = m_Device.CreateRenderColorSurfaceFromDesc(kDesc);
        m_Target.colorCount = 1;
        m_Device.SetRenderTargets(m_Target);
        // Without culling a triangle shows whichever way it runs; tests of winding set a state of
        // their own.
        m_Device.SetRasterState(m_Device.CreateRasterState({.cullMode = kCullOff}));
        m_Device.SetBlendState(m_Device.CreateBlendState({}));
        m_Device.SetDepthState(m_Device.CreateDepthState({}));
        m_Device.SetStencilState(m_Device.CreateStencilState({}), 0);
        // Comes last because it needs the render target to be set.
        Clear();
    }
    ~MetalDrawFixture() override
    {
        // Rendering ends before the programs and buffers go, since open work may still refer to
        // them.
        m_Device.FinishRendering();
        for (GpuProgramMetal* program : m_Programs)
            m_Device.DestroyGpuProgram(program);
        for (GfxBuffer* buffer : m_Buffers)
            m_Device.DeleteBuffer(buffer);
        // The device has to let go of the surface before it is destroyed.
        m_Device.SetRenderTargets(MakeDefaultRenderTargetSetup());
        m_Device.DestroyRenderSurface(m_Target.color[0]);
    }

    // Untouched pixels have alpha 255, which tells them from a draw that wrote zeros.
    void Clear() { m_Device.Clear(kGfxClearAll, {0, 0, 0, 1}, 1, 0); }

    // The size comes from the array's type, so a pointer will not do. An id is needed only where a
    // material or a draw call names the buffer by it.
    template <class Element, size_t count>
    GfxBuffer* CreateBuffer(const Element (&elements)[count], uint32_t stride, uint32_t target,
                            GfxBufferID id = kNoGfxBufferID)
    {
        GfxBuffer* const buffer =
            m_Device.CreateBuffer({.size = sizeof(elements), .stride = stride, .target = target, .id = id});
        m_Device.UpdateBuffer(buffer, elements, 0);
        return m_Buffers.emplace_back(buffer);
    }

    GpuProgramMetal* CreateProgram(ShaderType stage, const char* source, const char* entry)
    {
        // Listed before it is compiled, so that a program that fails to compile is destroyed as
        // well. A failure is reported, but the test goes on.
        auto* const program = m_Programs.emplace_back(NewWithLabel<GpuProgramMetal>(kMemGfxDevice, stage));
        program->SetName(entry);
        program->SetParameters(NewWithLabel<GpuProgramParameters>(kMemShader));
        EXPECT_TRUE(program->CreateFromSourceText(source, entry));
        return program;
    }
    static GpuProgramParameters::ConstantBufferParameter&
    AddConstantBuffer(GpuProgramParameters& parameters, const char* name, uint32_t size, int32_t binding)
    {
        GpuProgramParameters::ConstantBufferParameter& buffer = parameters.m_ConstantBuffers.emplace_back();
        buffer.name = FastPropertyName(name);
        buffer.size = size;
        buffer.bindIndex = binding;
        return buffer;
    }
    // The program hands out its parameters as const; tests fill them in here, before Use.
    static GpuProgramParameters& GetParameters(GpuProgramMetal* program)
    {
        return const_cast<GpuProgramParameters&>(*program->GetParameters());
    }

    /// Covers all, without vertices.
    GpuProgramMetal* CreateScreenProgram()
    {
        GpuProgramMetal* const program = CreateProgram(kShaderVertex, kDrawsShader, "DrawScreen");
        GetParameters(program).MakeReady();
        return program;
    }
    /// White, times "_Strength" and "_Tint".
    GpuProgramMetal* CreateTintProgram()
    {
        GpuProgramMetal* const program = CreateProgram(kShaderFragment, kDrawsShader, "DrawColor");
        GpuProgramParameters& parameters = GetParameters(program);
        // The strength is one float at 0 and the tint four floats at 16, where a float4 is
        // aligned, so the buffer ends at 16 + 16 = 32.
        AddConstantBuffer(parameters, "Tints", 32, 0);
        parameters.AddVectorParam("_Strength", 0, 0, 0, 1, 0, -1, nullptr);
        parameters.AddVectorParam("_Tint", 16, 0, 0, 4, 0, -1, nullptr);
        parameters.MakeReady();
        m_Material.SetFloat(FastPropertyName("_Strength"), 1);
        m_Material.SetVector(FastPropertyName("_Tint"), {1, 1, 1, 1});
        return program;
    }
    /// Once their parameters are complete.
    void Use(GpuProgramMetal* vertex, GpuProgramMetal* fragment)
    {
        // Both arrays are indexed by shader type, with nothing at 0, and any stages after the
        // fragment stage stay null.
        const GpuProgram* programs[kShaderTypeCount] = {nullptr, vertex, fragment};
        const GpuProgramParameters* parameters[kShaderTypeCount] = {nullptr, vertex->GetParameters(),
                                                                    fragment->GetParameters()};
        m_Device.SetShaders(programs, parameters, {&m_Material, &m_Globals, &m_Device.GetBuiltinParams()});
    }

    /// From the lower left corner.
    Pixel GetPixel(int x, int y)
    {
        Image image(1, 1, kFormatRGBA8_UNorm);
        EXPECT_TRUE(m_Device.ReadPixels(image, x, y, 1, 1, 0, 0));
        const uint8_t* const bytes = image.GetRowPtr(0);
        return {bytes[0], bytes[1], bytes[2], bytes[3]};
    }
    /// From the top; what has any red is '#'.
    std::string ReadPicture()
    {
        std::string picture;
        // Counts down because GetPixel has y = 0 at the bottom. The line break is added after each
        // row, the last one included.
        for (int y = 7; y >= 0; --y, picture += '\n')
            for (int x = 0; x < 8; ++x)
                picture += GetPixel(x, y)[0] ? '#' : '.';
        return picture;
    }

    // Declared first, so that the device exists before the members that follow and outlives them.
    MetalDevice m_Metal;
    GfxDeviceMetal& m_Device = m_Metal.device;
    ShaderPropertySheet m_Material{kMemShader};
    ShaderPropertySheet m_Globals{kMemShader};
    RenderTargetSetup m_Target;
    std::vector<GpuProgramMetal*> m_Programs;
    std::vector<GfxBuffer*> m_Buffers;
};
