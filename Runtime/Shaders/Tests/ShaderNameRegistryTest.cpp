/*
 * Checks that shaders are found by their present and their former names, and that the registry is
 * stored as a list of pairs. Add makes a shader and registers it under a name of the test's
 * choice, so that two shaders of one name differ only in their hide flags and in the order of
 * adding.
 */
#include "Runtime/Shaders/ShaderNameRegistry.h"

#include "GameData/Managers.h"
#include "Runtime/Serialize/TransferFlags.h"
#include "Runtime/Shaders/Shader.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

struct ShaderNameRegistryTest : testing::Test, ObjectSystem
{
    Shader* Add(const char* name, uint32_t hideFlags = 0)
    {
        Shader* shader = MakeObject<Shader>();
        shader->SetHideFlags(hideFlags);
        registry.AddShader(PPtr<Shader>(shader), name);
        return shader;
    }

    ShaderNameRegistry& registry = *MakeObject<ShaderNameRegistry>();
};

TEST_F(ShaderNameRegistryTest, FindsShadersByTheNamesOfAllTimes)
{
    Shader* diffuse = Add("Legacy Shaders/Diffuse");
    Shader* specular = Add("Legacy Shaders/Specular");
    Shader* terrain = Add("Nature/Terrain/Diffuse");
    EXPECT_EQ(registry.FindShader("Legacy Shaders/Diffuse"), diffuse);
    EXPECT_EQ(registry.FindShader("Diffuse"), diffuse);
    // Case counts even for old names, and " Glossy" is a known one with its leading blank.
    EXPECT_EQ(registry.FindShader("diffuse"), nullptr);
    EXPECT_EQ(registry.FindShader(" Glossy"), specular);
    EXPECT_EQ(registry.FindShader("Hidden/TerrainEngine/Splatmap/Lightmap-FirstPass"), terrain);
    EXPECT_EQ(registry.FindShader(""), nullptr);

    Shader* own = Add("Diffuse"); // the game's goes before the engine's old one
    EXPECT_EQ(registry.FindShader("Diffuse"), own);

    // Of several, rather none that the engine has made for itself.
    Shader* first = Add("Twice");
    Shader* hidden = Add("Twice", kHiddenAndNeverSaved);
    EXPECT_EQ(registry.FindShader("Twice"), first);
    // The entry of the deleted shader must not stand in the way of the other one.
    DeleteObjectInternal(first);
    EXPECT_EQ(registry.FindShader("Twice"), hidden) << "better than nothing";
}

TEST_F(ShaderNameRegistryTest, IsStoredAsAList)
{
    GameData::StoredObject stored = GameData::DefaultShaderNameRegistry();
    GameData::Field& entry = stored["m_Shaders"]["m_ObjectToName"].Append();
    entry["second"] = std::string("Lamp");
    // The layouts are compared first, because bytes read with a different layout would make the
    // comparison below meaningless.
    EXPECT_EQ(DescribeLayout(registry), DescribeLayout(stored));
    ReadStored(registry, stored);
    EXPECT_EQ(WriteStored(registry), StoredBytes(stored));
    EXPECT_EQ(WriteStored(registry, kTransferForUnusedAssets).size(), 1U) << "the list keeps no shader in memory";
}
