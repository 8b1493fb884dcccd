/*
 * Gives tests a small UI world: a tag manager, a shader for the UI, helpers that build canvases
 * and images, and a way to draw a frame. Make creates the game objects for the other helpers, and
 * MakeImage hands its renderer on to Paint, which gives it a mesh, a material, a texture and a
 * colour. RenderAll then updates the canvases, emits their geometry, lets the cameras draw and
 * puts the overlays on top, in that order.
 */
#pragma once

#include "Modules/UI/Canvas.h"
#include "Modules/UI/CanvasGroup.h"
#include "Modules/UI/CanvasManager.h"
#include "Modules/UI/CanvasRenderer.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/BaseClasses/TagManager.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/RectTransform.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"

#include <gtest/gtest.h>

/// Canvases before a window of 200 by 100 pixels.
struct CanvasScene : RenderingSystem
{
    CanvasScene() : RenderingSystem(200, 100)
    {
        SetManagerPtrInContext(kTagManager, MakeObject<TagManager>());
        AddEngineShader("UIDefault");
    }

    static GameObject& Make(const char* name, std::initializer_list<const char*> components,
                            const Component* parent = nullptr)
    {
        GameObject& gameObject = *CreateActiveGameObjectWithComponents(name, components);
        // The local pose is kept, so the place of a child counts from its parent and not from the
        // world.
        if (parent)
            gameObject.GetTransform()->SetParent(parent->GetGameObject().GetTransform(), Transform::kKeepLocalPose);
        return gameObject;
    }
    static Canvas& MakeCanvas(const char* name, const Canvas* parent = nullptr)
    {
        return *Make(name, {"RectTransform", "Canvas"}, parent).GetComponent<Canvas>();
    }
    /// A rectangle around the place, which counts from the middle of the canvas.
    static CanvasRenderer& MakeImage(const Component& parent, const Vector2f& place, const Vector2f& size,
                                     const ColorRGBAf& color, Texture2D* texture = nullptr)
    {
        CanvasRenderer& renderer =
            *Make("image", {"RectTransform", "CanvasRenderer"}, &parent).GetComponent<CanvasRenderer>();
        renderer.GetTransform().SetLocalPosition(Vector3f(place.x, place.y, 0));
        Paint(renderer, size, color, texture);
        return renderer;
    }
    /// Paints a rectangle as scripts do it. `uvs` has two corners of the part of the texture that it shows.
    static void Paint(CanvasRenderer& renderer, const Vector2f& size, const ColorRGBAf& color,
                      Texture2D* texture = nullptr, const Vector4f& uvs = {0, 0, 1, 1})
    {
        Mesh* const mesh = Mesh::Create();
        const float x = size.x / 2, y = size.y / 2;
        const Vector3f corners[] = {{-x, -y, 0}, {-x, y, 0}, {x, y, 0}, {x, -y, 0}};
        // The corners run from lower left by upper left and upper right to lower right. The first
        // takes x and y of `uvs`, the third z and w, and the others mix them.
        const float texCoords[] = {uvs.x, uvs.y, uvs.x, uvs.w, uvs.z, uvs.w, uvs.z, uvs.y};
        constexpr uint16_t kIndices[] = {0, 1, 2, 0, 2, 3};
        mesh->SetVertices(corners, 4);
        mesh->SetUv(0, texCoords, 2, 4);
        mesh->SetIndices(kIndices, 6, 0, kPrimitiveTriangles);
        renderer.SetMesh(mesh);
        DestroyObjectHighLevel(mesh); // which the renderer no longer needs
        // The count has to come before the material: a renderer without material slots rejects
        // index 0 as out of bounds.
        renderer.SetMaterialCount(1);
        renderer.SetMaterial(Canvas::GetDefaultMaterial(), 0);
        renderer.SetTexture(texture);
        renderer.SetColor(color);
    }

    void RenderAll(void (*renderCameras)() = &RenderFrame)
    {
        GfxDevice& device = *GetGfxDevice();
        GetCanvasManager()->UpdateCanvasesForRendering(false);
        GetCanvasManager()->EmitCanvasGeometry();
        window.Activate();
        device.Clear(kGfxClearColor | kGfxClearDepthStencil, ColorRGBAf(0, 0, 0, 1), 1, 0);
        renderCameras();
        // The function that draws the cameras may leave another target active, so the window is
        // chosen again before the overlays are drawn.
        window.Activate();
        GetCanvasManager()->RenderOverlays(0);
        GetRendererScene().ClearIntermediateRenderers();
        CameraDataMap::ClearAllIntermediateRenderers();
        device.PutAllGeometryJobFences();
    }
};
