#pragma once

#include "ScriptClasses/Materials.h"
#include "ScriptClasses/Meshes.h"
#include "ScriptClasses/RenderTextures.h"

namespace QuarnEngine
{

struct Camera;

/// Says how meshes without a renderer are drawn.
struct RenderParams
{
    int32_t layer = 0;
    uint32_t renderingLayerMask = 1;
    int32_t rendererPriority = 0;
    Bounds worldBounds;       ///< all zero: those of the mesh
    Camera* camera = nullptr; ///< null: all cameras
    int32_t motionVectorMode = 0;
    int32_t reflectionProbeUsage = 0;
    Material* material = nullptr;
    MaterialPropertyBlock* properties = nullptr;
    int32_t shadowCastingMode = 0;
    bool receivesShadows = false;
    int32_t lightProbeUsage = 0;
    Object* lightProbeProxyVolume = nullptr;
};

/// Draws without components.
struct Graphics
{
    // With the next frame, as if it were in the scene:
    //
    //     Graphics::RenderMesh({.material = stone}, mesh, matrix);

    static void RenderMesh(const RenderParams& params, Mesh* mesh, const Matrix4x4& matrix)
    {
        constexpr int32_t kSubMesh = 0;
        constexpr const Matrix4x4* kNoPreviousMatrix = nullptr;
        CallEngine<"QuarnEngine.Graphics::Internal_RenderMesh_Injected">(params, mesh, kSubMesh, matrix,
                                                                         kNoPreviousMatrix);
    }
    /// A crowd of up to 1,023, much faster than one by one, above all when those that are mirrored come last:
    ///
    ///     fans->SetEnableInstancing(true);
    ///     auto* shirts = New<MaterialPropertyBlock>();
    ///     shirts->SetVectorArray(s_Color, colors);
    ///     Graphics::RenderMeshInstanced({.material = fans, .properties = shirts}, mesh, places);
    static void RenderMeshInstanced(const RenderParams& params, Mesh* mesh, std::span<const Matrix4x4> matrices)
    {
        if (!params.material || !params.material->GetEnableInstancing())
            Throw<System::InvalidOperationException>("Material needs to enable instancing for RenderMeshInstanced.");
        struct
        {
            int32_t stride = sizeof(Matrix4x4), objectToWorld = 0, previousObjectToWorld = -1, renderingLayer = -1;
        } constexpr kLayout;
        constexpr int32_t kSubMesh = 0;
        CallEngine<"QuarnEngine.Graphics::Internal_RenderMeshInstanced_Injected">(
            params, mesh, kSubMesh, matrices.data(), &kLayout, int32_t(matrices.size()));
    }
    /// Draws without a mesh: the shader finds out where each instance is.
    static void RenderPrimitives(const RenderParams& params, MeshTopology topology, int32_t vertexCount,
                                 int32_t instanceCount = 1)
    {
        CallEngine<"QuarnEngine.Graphics::Internal_RenderPrimitives_Injected">(params, topology, vertexCount,
                                                                               instanceCount);
    }

    // These draw at once, into the present target, with the pass that Material::SetPass has set.

    static void DrawMeshNow(Mesh* mesh, const Matrix4x4& matrix)
    {
        constexpr int32_t kAllSubMeshes = -1;
        CallEngine<"QuarnEngine.Graphics::Internal_DrawMeshNow2_Injected">(mesh, kAllSubMeshes, matrix);
    }
    static void DrawProceduralNow(MeshTopology topology, int32_t vertexCount, int32_t instanceCount = 1)
    {
        CallEngine<"QuarnEngine.Graphics::Internal_DrawProceduralNow">(topology, vertexCount, instanceCount);
    }

    /// Copies a texture into another one. Null is the screen.
    static void Blit(Texture* source, RenderTexture* destination)
    {
        CallEngine<"QuarnEngine.Graphics::Blit2">(source, destination);
    }
    /// Copies through a shader, which finds the source as "_MainTex".
    static void Blit(Texture* source, RenderTexture* destination, Material* material, int32_t pass = -1)
    {
        CallEngine<"QuarnEngine.Graphics::Internal_BlitMaterial5">(source, destination, material, pass, true);
    }
    /// Copies a texture of the same size as it is. Returns false if the two are too different.
    static bool CopyTexture(Texture* source, Texture* destination)
    {
        return CallEngine<"QuarnEngine.Graphics::CopyTexture_Full", bool>(source, destination);
    }

    /// Copies a part of a texture. Places are in pixels from the lower left corner.
    static bool CopyTexture(Texture* source, const RectInt& part, Texture* destination, Vector2Int place)
    {
        constexpr int32_t kFirst = 0; // the first slice, and the first mip level
        return CallEngine<"QuarnEngine.Graphics::CopyTexture_Region", bool>(source, kFirst, kFirst, part.x, part.y,
                                                                            part.width, part.height, destination,
                                                                            kFirst, kFirst, place.x, place.y);
    }

    static void SetRenderTarget(const RenderBuffer& color, const RenderBuffer& depth)
    {
        constexpr int32_t kMipLevel = 0, kNoFace = -1, kSlice = 0;
        CallEngine<"QuarnEngine.Graphics::Internal_SetRTSimple_Injected">(color, depth, kMipLevel, kNoFace, kSlice);
    }
    static RenderBuffer GetActiveColorBuffer()
    {
        return CallEngine<"QuarnEngine.Graphics::GetActiveColorBuffer_Injected", RenderBuffer>();
    }
};

/// Draws vertex after vertex, at once:
///
///     material->SetPass(0);
///     GL::Begin(GL::kLines);
///     GL::Color({1, 0, 0, 1});
///     GL::Vertex({0, 0, 0});
///     GL::Vertex({1, 1, 0});
///     GL::End();
struct GL
{
    enum Mode : int32_t
    {
        kLines = 1,
        kLineStrip = 2,
        kTriangles = 4,
        kTriangleStrip = 5,
        kQuads = 7
    };
    static void Begin(Mode mode) { CallEngine<"QuarnEngine.GL::Begin">(mode); }
    static void End() { CallEngine<"QuarnEngine.GL::End">(); }
    static void Vertex(const Vector3& position)
    {
        CallEngine<"QuarnEngine.GL::Vertex3">(position.x, position.y, position.z);
    }
    /// Sets the colour of all vertices from now on.
    static void Color(const QuarnEngine::Color& color)
    {
        CallEngine<"QuarnEngine.GL::ImmediateColor">(color.r, color.g, color.b, color.a);
    }

    static void PushMatrix() { CallEngine<"QuarnEngine.GL::PushMatrix">(); }
    static void PopMatrix() { CallEngine<"QuarnEngine.GL::PopMatrix">(); }
    /// Makes the target go from (0, 0) to (1, 1).
    static void LoadOrtho() { CallEngine<"QuarnEngine.GL::LoadOrtho">(); }
    static void Clear(const QuarnEngine::Color& color)
    {
        constexpr bool kDepthAndColor = true;
        constexpr float kFar = 1;
        CallEngine<"QuarnEngine.GL::GLClear_Injected">(kDepthAndColor, kDepthAndColor, color, kFar);
    }
};

} // namespace QuarnEngine
