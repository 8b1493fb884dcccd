#pragma once

#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Lighting/Light.h"
#include "Tests/Support/RenderingSystem.h"

class Camera;
class Material;
class Mesh;
class MeshRenderer;
class Shader;

/// A camera that looks down a little on what the test adds: cubes in the light of lamps.
///
///     struct ShadowsTest : testing::Test, CubeScene {};
///     ...
///     AddGround();
///     AddCube({0, 1.5F, 0}, {1, 0.5F, 0.4F, 1});
///     AddLight(kLightDirectional, Vector3f::kZero, {1, 1, 1, 1}).SetShadows(kShadowHard);
///     RenderFrame();
///     EXPECT_TRUE(window.Shows("ShadowOfSun"));
struct CubeScene : RenderingSystem
{
    CubeScene();

    template <class Component>
    static Component& AddObject(const Vector3f& position, const Vector3f& angles)
    {
        return Add<Component>(MakeTurnedObject(position, angles));
    }
    MeshRenderer& AddCube(const Vector3f& position, float size, const Material& material);
    /// Adds a cube. Its material is new, and has the scene's shader.
    Material& AddCube(const Vector3f& position, const ColorRGBAf& color, int32_t queue = -1, float size = 1);
    void AddGround(float x = 0);
    /// Adds a light that shines 3 units far, and down to the right.
    static Light& AddLight(LightType type, const Vector3f& position, const ColorRGBAf& color);

    /// Draws all that there is, and counts the calls.
    int64_t CountDraws();
    /// Draws all that there is, and counts the bytes of vertices that are written for it.
    int64_t CountVertexBytes();
    /// Draws all that there is, and adds up how bright it is.
    int SumLight();

    Camera& m_Camera;
    Mesh& m_Cube;
    Shader* m_Shader; ///< the one of samples, until a test brings another

private:
    static GameObject& MakeTurnedObject(const Vector3f& position, const Vector3f& angles);
};
