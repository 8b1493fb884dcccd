/*
 * Builds the scene for the puppet theatre out of pictures written as letters. MakeTexture turns
 * letters into pixels, and the class Theatre makes sprites of them and puts these into the scene
 * with a sorting order. The moon is the exception: its sprite has no picture, which AddSky puts
 * into a bundle of its own for the script to fetch. At the end the script gets its references, and
 * a camera is hung on the stage. Everything is a child of the stage, so all of it can be moved
 * together.
 */
#include "Samples/Theatre.h"

#include "GameData/AssetBundle.h"
#include "GameData/Material.h"
#include "GameData/SceneComponents.h"
#include "GameData/Sprite.h"
#include "GameData/Texture.h"

using namespace GameData;

namespace
{
// Joins the moon's sprite to its entry in the atlas. Both have to carry the same key, or the moon
// finds no picture.
constexpr Hash128 kMoonKey = {'m', 'o', 'o', 'n'};
// A picture of 8 by 8 pixels is one unit wide and high.
constexpr float kPixelsToUnits = 8;

/// Rows from the top, a letter for each pixel; blanks show what is behind.
struct Picture
{
    int width;
    // Without line breaks, so the number of letters has to be a multiple of the width: 30 letters
    // with width 6 are 5 rows.
    std::string letters;

    int GetHeight() const { return int(letters.size()) / width; }
};

StoredObject MakeTexture(const char* name, const Picture& picture)
{
    // Four bytes for each paint. A string made from a literal ends at its first zero byte, so no
    // paint here may contain one; the blank pixel is therefore made by its length.
    const std::map<char, std::string> paints = {
        {'r', "\xA0\x18\x20\xFF"}, {'d', "\x70\x10\x18\xFF"}, {'y', "\xF0\xC0\x40\xFF"},
        {'w', "\xFF\xFF\xF0\xFF"}, {'k', "\x20\x18\x18\xFF"}, {'g', "\x30\x90\x40\xFF"},
        {'b', "\x40\x60\xC0\xFF"}, {'s', "\xF0\xC0\xA0\xFF"}, {'m', "\x78\x70\x38\xFF"}};
    std::string pixels;
    // Textures begin with the bottom row, the letters with the top one, so rows are taken from the
    // last to the first. For the moth, 3 wide and 2 high, the first pixel is letter 3.
    for (int y = picture.GetHeight() - 1; y >= 0; --y)
        for (int x = 0; x < picture.width; ++x)
        {
            const auto paint = paints.find(picture.letters[size_t(y * picture.width + x)]);
            pixels += paint != paints.end() ? paint->second : std::string(4, '\0');
        }
    return Texture2D(
        {.name = name, .width = picture.width, .height = picture.GetHeight(), .pixels = pixels, .filterMode = 0});
}

class Theatre
{
public:
    // Both materials are made once and used by whatever is added later. The scene is held by
    // reference and has to outlive this.
    Theatre(Scene& scene, ObjectRef spriteShader, ObjectRef maskShader)
        : m_Scene(scene)
        , m_Paint(scene.AddAsset(Material({.name = "paint", .shader = spriteShader})))
        , m_Hole(scene.AddAsset(Material({.name = "hole", .shader = maskShader, .floats = {{"_Cutoff", 0.2F}}})))
    {
    }

    // The texture goes into the shared assets first, since the sprite refers to it. The border is
    // given in pixels and is the same on all four sides.
    ObjectRef AddSprite(const char* name, const Picture& picture, float border = 0,
                        float pixelsToUnits = kPixelsToUnits)
    {
        return m_Scene.AddAsset(Sprite({.name = name,
                                        .texture = m_Scene.sharedAssets.Add(MakeTexture(name, picture)),
                                        .rect = {0, 0, float(picture.width), float(picture.GetHeight())},
                                        .border = {border, border, border, border},
                                        .pixelsToUnits = pixelsToUnits}));
    }
    /// Adds the moon, whose picture is in the sky.
    ObjectRef AddMoon()
    {
        // No texture is given. The tag "sky" names the atlas that the player asks for, and the key
        // finds the picture in it.
        return m_Scene.AddAsset(Sprite({.name = "moon",
                                        .rect = {0, 0, 8, 8},
                                        .pixelsToUnits = kPixelsToUnits,
                                        .renderDataKey = kMoonKey,
                                        .atlasTags = {"sky"}}));
    }

    GameObjectRef Add(const char* name, const std::array<float, 2>& position, const GameObjectRef& parent = {})
    {
        return AddGameObject(m_Scene.objects, name, {.parent = parent, .position = {position[0], position[1], 0}});
    }
    // All things lie at z 0, so only the order decides who covers whom. The renderer is returned
    // so that callers can change it or hand it to the script.
    ObjectRef Show(ObjectRef sprite, const GameObjectRef& place, int16_t order)
    {
        const ObjectRef renderer = AddComponent(m_Scene.objects, place, SpriteRenderer(sprite, m_Paint));
        m_Scene.objects[renderer]["m_SortingOrder"] = order;
        return renderer;
    }
    /// Shows a sprite in another size. Its borders keep theirs.
    void ShowSized(ObjectRef sprite, const GameObjectRef& place, int16_t order, int32_t drawMode,
                   const std::array<float, 2>& size)
    {
        StoredObject& renderer = m_Scene.objects[Show(sprite, place, order)];
        renderer["m_DrawMode"] = drawMode;
        renderer["m_Size"]["x"] = size[0];
        renderer["m_Size"]["y"] = size[1];
    }
    /// Body, head and hat go together.
    ObjectRef AddPuppet(const GameObjectRef& place, int16_t order, ObjectRef body, ObjectRef hat)
    {
        // A pathID of 0 means there is no head yet. The first puppet makes it, the next one shares
        // it.
        if (m_Head.pathID == 0)
            m_Head = AddSprite("head", {6, " ssss "
                                           "sksksk"
                                           "ssssss"
                                           "srrrss"
                                           " ssss "});
        Show(body, Add("body", {0, 0}, place), 0);
        // Heights are counted from centre to centre. Body and head are 6 and 5 pixels high, so
        // they are 5.5 pixels apart, or 0.69 units; head and hat, 5 and 3 pixels, are another 0.5
        // apart, which gives 1.19.
        Show(m_Head, Add("head", {0, 0.69F}, place), 1);
        Show(hat, Add("hat", {0, 1.19F}, place), 2);
        // Inside the group, 0, 1 and 2 only sort the parts among themselves. To the rest of the
        // stage the puppet is one thing with one order, so the script can bring it to the front by
        // changing a single number.
        const ObjectRef group = AddBehaviour(m_Scene.objects, place, SortingGroup());
        m_Scene.objects[group]["m_SortingOrder"] = order;
        return group;
    }
    // The material's cutoff of 0.2 leaves out the blank pixels, whose alpha is 0, so the hole has
    // the shape of the letters and not of the whole square.
    void CutOut(ObjectRef sprite, const GameObjectRef& place)
    {
        AddComponent(m_Scene.objects, place, SpriteMask(sprite, m_Hole));
    }

private:
    Scene& m_Scene;
    const ObjectRef m_Paint;
    const ObjectRef m_Hole;
    ObjectRef m_Head;
};

void AddSky(DataFolder& data)
{
    AssetBundle sky("sky");
    // The moon fills the 8 columns on the left. The single dots further right lie outside its
    // rectangle and don't show.
    const ObjectRef page = sky.assets.Add(MakeTexture("sky page", {12, "  wwww      "
                                                                       " wwwwww   w "
                                                                       "wwwwww      "
                                                                       "wwwww    w  "
                                                                       "wwwww       "
                                                                       "wwwwww     w"
                                                                       " wwwwww     "
                                                                       "  wwww   w  "}));
    // The transform turns units into pixels of the page, a factor and an offset for each axis:
    // -0.5 * 8 + 4 is 0 and 0.5 * 8 + 4 is 8, the two edges of the moon.
    sky.AddAsset("assets/sky.spriteatlas",
                 sky.assets.Add(SpriteAtlas("sky", "sky",
                                            {{.name = "moon",
                                              .renderDataKey = kMoonKey,
                                              .texture = page,
                                              .textureRect = {0, 0, 8, 8},
                                              .uvTransform = {kPixelsToUnits, 4, kPixelsToUnits, 4}}})),
                 {page});
    // The name has to be the atlas tag, because the script's handler opens the file that is called
    // like the tag.
    data.streamingAssets["sky"] = sky.ToArchive().Bytes();
}
} // namespace

void AddTheatre(DataFolder& data, ObjectRef spriteShader, ObjectRef maskShader)
{
    AddSky(data);
    const ObjectRef script = data.AddScript("PuppetTheatre", "Lanterns");
    Scene& scene = data.AddScene("Assets/Theatre.quarn");
    Theatre theatre(scene, spriteShader, maskShader);

    constexpr int32_t kSliced = 1, kTiled = 2;
    const GameObjectRef stage = theatre.Add("stage", {1000, 0}); // away from everything else
    // Tiled: the picture is one unit wide and is repeated, seven and a half times across and five
    // and a half times down. The hill in the script is fitted to these edges.
    theatre.ShowSized(theatre.AddSprite("cloth", {8, "bbbbbbbb"
                                                     "bbbbbbbb"
                                                     "bbwbbbbb"
                                                     "bbbbbbbb"
                                                     "bbbbbbbb"
                                                     "bbbbbbwb"
                                                     "bbbbbbbb"
                                                     "bbbbbbbb"}),
                      theatre.Add("cloth", {0, 0}, stage), -10, kTiled, {7.5F, 5.5F});
    // Sliced: the frame of 2 pixels stays 0.25 units wide while the middle is stretched. The
    // middle is blank, so the stage can be seen through it although the curtain lies in front with
    // order 10.
    theatre.ShowSized(theatre.AddSprite("curtain",
                                        {8, "yyyyyyyy"
                                            "yrdrdrdy"
                                            "yr    dy"
                                            "yd    ry"
                                            "yr    dy"
                                            "yd    ry"
                                            "yrdrdrdy"
                                            "yyyyyyyy"},
                                        2),
                      theatre.Add("curtain", {0, 0}, stage), 10, kSliced, {8, 6});
    const ObjectRef moon = theatre.Show(theatre.AddMoon(), theatre.Add("moon", {2, 1.5F}, stage), -5);
    // The pattern for the script's 500 copies. With 40 pixels to the unit it is only 0.075 wide.
    // The border of 0 is written out just to reach the parameter after it.
    const ObjectRef moth = theatre.Show(theatre.AddSprite("moth",
                                                          {3, "w w"
                                                              " k "},
                                                          0, 5 * kPixelsToUnits),
                                        theatre.Add("moth", {2, 0.8F}, stage), -4);

    // Shown nowhere in the scene; the script lays it along the hill.
    const ObjectRef grass = theatre.AddSprite("grass", {8, "m  m m  "
                                                           "mm mmm m"
                                                           "mmmmmmmm"
                                                           "mmmmmmmm"});

    // A lantern burns behind the door: only the keyhole shows it.
    const GameObjectRef door = theatre.Add("door", {-2.5F, -0.8F}, stage);
    // 12 by 24 letters, so the door is 1.5 units wide and 3 high.
    theatre.Show(theatre.AddSprite("door", {12, std::string(12 * 24, 'd')}), door, -5);
    theatre.CutOut(theatre.AddSprite("keyhole", {4, " ww "
                                                    " ww "
                                                    " ww "
                                                    "wwww"}),
                   theatre.Add("keyhole", {0, 0}, door));
    constexpr int32_t kVisibleInsideMask = 1;
    // With -4 the light is drawn over the door, which has -5. It would cover the middle of the
    // door if the next step didn't confine it to the mask.
    const ObjectRef light =
        theatre.Show(theatre.AddSprite("light", {8, std::string(64, 'y')}), theatre.Add("light", {0, 0}, door), -4);
    scene.objects[light]["m_MaskInteraction"] = kVisibleInsideMask;

    // The puppets are 0.6 apart but 1 and 1.25 wide, so they overlap and it can be seen who is in
    // front. The knight starts there with order 1. The script needs exactly the orders 1 and 0.
    const ObjectRef knight = theatre.AddPuppet(theatre.Add("the knight", {-0.3F, -1}, stage), 1,
                                               theatre.AddSprite("armour", {8, " kwwwwk "
                                                                               "kwwwwwwk"
                                                                               "kwkwwkwk"
                                                                               " kwwwwk "
                                                                               " kw  wk "
                                                                               " kk  kk "}),
                                               theatre.AddSprite("helmet", {6, "  rr  "
                                                                               " kkkk "
                                                                               "kkkkkk"}));
    const ObjectRef dragon = theatre.AddPuppet(theatre.Add("the dragon", {0.3F, -1}, stage), 0,
                                               theatre.AddSprite("scales", {10, "  gggggg  "
                                                                                " gggyyggg "
                                                                                "ggggyygggg"
                                                                                "g ggyygg g"
                                                                                "  gg  gg  "
                                                                                " ggg  ggg "}),
                                               theatre.AddSprite("horns", {6, "g    g"
                                                                              "gg  gg"
                                                                              "gggggg"}));
    // The names have to be those that PuppetTheatre.cpp registers as fields. The knight comes
    // first and so is puppet 0 in the script.
    AddScriptComponent(scene.objects, stage, script,
                       {Reference("moon", "SpriteRenderer", moon), Reference("moth", "SpriteRenderer", moth),
                        Reference("grass", "Sprite", grass), References("puppets", "SortingGroup", {knight, dragon})});

    // 3.5 is half the height of the view: of the 7 units, the curtain takes 6 and leaves half a
    // unit free above and below.
    StoredObject eye = OrthographicCamera(3.5F);
    eye["m_ClearFlags"] = 2; // a single colour
    eye["m_BackGroundColor"] = {0.05F, 0.04F, 0.08F, 1};
    eye["m_Depth"] = 1.0F; // over the street
    // As a child of the stage the camera goes where the stage goes. It stands 10 units in front,
    // since everything it shows lies at z 0.
    AddBehaviour(scene.objects, AddGameObject(scene.objects, "eye", {.parent = stage, .position = {0, 0, -10}}),
                 std::move(eye));
}
