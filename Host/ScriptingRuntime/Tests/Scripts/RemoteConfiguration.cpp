/*
 * Reads remote settings through the static RemoteSettings, through a named RemoteConfigSettings
 * and through the helper that walks maps and arrays. ReadNothing expects no settings to be
 * present, while ReadValues and FillObjects need a loaded configuration with known keys. Listen
 * installs callbacks that append to s_Told, and TakeTold hands that text over and empties it, so
 * each call returns only what came since the last.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Services.h"

using namespace QuarnEngine;
using Helper = RemoteConfigSettingsHelper;

namespace
{
std::string s_Told;

// A target for filling objects from settings. The initial values show which fields were
// overwritten and which were kept.
struct House : System::Object
{
    int32_t rooms = 1;
    float height = 2;
    String* name = String::New("hut");
    bool isOpen = false;
    Array<int32_t>* doors = Array<int32_t>::New({7, 8, 9});
    Vector3 place = {1, 2, 3};
    AnimationCurve* smoke = nullptr;
    House* next = nullptr;
};

void Listen()
{
    s_Told.clear();
    RemoteSettings::Updated = []
    { s_Told += RemoteSettings::WasLastUpdatedFromServer() ? "updated from server, " : "updated, "; };
    RemoteSettings::BeforeFetchFromServer = [] { s_Told += "before, "; };
    RemoteSettings::Completed = [](bool wasUpdated, bool hasChanged, int32_t response)
    {
        // The flags print as digits: an update without a change and with response 200 gives
        // "completed 10 200, ".
        s_Told += "completed " + std::to_string(wasUpdated) + std::to_string(hasChanged) + " " +
                  std::to_string(response) + ", ";
    };
}

std::string TakeTold()
{
    return std::exchange(s_Told, {});
}

// With no settings, getters return the given default, and the helper treats a null map or array as
// an empty one.
void ReadNothing()
{
    Expect(RemoteSettings::GetInt("a", 5) == 5 && !RemoteSettings::HasKey("a") && RemoteSettings::GetCount() == 0);
    Expect(RemoteSettings::GetKeys()->Length() == 0 && RemoteSettings::GetString("a").empty());
    Expect(!RemoteSettings::GetObject<House>());
    auto* const other = New<RemoteConfigSettings>("other");
    Expect(other->GetLong("a", 5) == 5 && !other->GetSafeTopMap());
    other->UseSafeLock();
    other->ReleaseSafeLock();
    Expect(Helper::GetSafeNumber(nullptr, "a", 5) == 5 && Helper::GetSafeMapKeys(nullptr)->Length() == 0);
    Expect(Helper::GetSafeArraySize(nullptr) == 0 && !Helper::GetSafeArrayMap(nullptr, 0));
    other->Dispose();
    // The object outlives Dispose, but reading from it then throws.
    ExpectThrows<System::ArgumentNullException>([&] { other->GetInt("a"); });
}

void ReadValues()
{
    Expect(RemoteSettings::GetCount() == 11 && RemoteSettings::HasKey("nothing"));
    // 4294967297 is 2^32 + 1, so reading it as a 32-bit integer keeps only the low bits, which are
    // 1.
    Expect(RemoteSettings::GetInt("number") == 1 && RemoteSettings::GetInt("large") == 1);
    Expect(RemoteSettings::GetLong("large") == 4294967297 && RemoteSettings::GetInt("half") == 2);
    Expect(RemoteSettings::GetFloat("number") == 1 && RemoteSettings::GetFloat("half") == 2.5F);
    // Any number but zero reads as true, here 2.5, whereas the text "true" isn't converted. In the
    // same way a number isn't turned into a string, so the default "x" comes back.
    Expect(RemoteSettings::GetBool("half") && !RemoteSettings::GetBool("text"));
    Expect(RemoteSettings::GetString("text") == "true" && RemoteSettings::GetString("number", "x") == "x");

    auto* const other = New<RemoteConfigSettings>("other");
    Expect(other->GetString("text") == "another one");
    // The raw map and array pointers below are used only between taking and releasing the lock.
    other->UseSafeLock();
    void* const map = other->GetSafeTopMap();
    Expect((*Helper::GetSafeMapKeys(map))[0]->Utf8() == "list" && Helper::GetSafeMapTypes(map)->Length() == 2);
    Expect((*Helper::GetSafeMapTypes(map))[0] == Helper::Tag::kMixedArrayVal);
    void* const list = Helper::GetSafeArray(map, "list");
    Expect(Helper::GetSafeArraySize(list) == 5 && Helper::GetSafeArrayType(list, 9) == Helper::Tag::kUnknown);
    // Array elements aren't converted between number types: element 0 is the integer 1 and reads
    // as 0 when asked for as a float. Index 9 above lies past the 5 elements and gives kUnknown
    // instead of throwing.
    Expect(Helper::GetSafeNumberArray(list, 0) == 1 && Helper::GetSafeArrayFloat(list, 0) == 0);
    Expect(Helper::GetSafeArrayFloat(list, 1) == 2.5F && Helper::GetSafeArrayBool(list, 2));
    Expect(Helper::GetSafeArrayStringValue(list, 3) == "four" && Helper::GetSafeArrayStringValue(list, 0).empty());
    Expect(Helper::GetSafeNumber(Helper::GetSafeArrayMap(list, 4), "deep", 0) == 5);
    other->ReleaseSafeLock();
}

void FillObjects()
{
    House* const house = RemoteSettings::GetObject<House>("house");
    Expect(house->rooms == 2 && house->height == -3 && house->name->Length() == 0 && house->isOpen);
    Expect(house->doors->Length() == 1 && (*house->doors)[0] == 4);
    // The fill goes into nested values too: x and z are replaced, while y keeps the 2 it had from
    // the initializer.
    Expect(house->place.x == 10 && house->place.y == 2 && house->place.z == 30);
    Expect(house->smoke != nullptr && !house->next);

    auto* const kept = New<House>();
    // The value under this key isn't an object, so the passed default comes back unchanged, or
    // null if there is none.
    Expect(RemoteSettings::GetObject<House>("number", kept) == kept && kept->rooms == 1);
    Expect(!RemoteSettings::GetObject<House>("number"));
    // The passed object is itself filled and returned, so its rooms go from 1 to 2.
    Expect(RemoteSettings::GetObject<House>("house", kept) == kept && kept->rooms == 2);
}

// The field next is left out here, so filling can't reach it and it stays null.
const auto s_House = Class<House, System::Object>("Game.House")
                         .Field("rooms", &House::rooms)
                         .Field("height", &House::height)
                         .Field("name", &House::name)
                         .Field("isOpen", &House::isOpen)
                         .Field("doors", &House::doors)
                         .Field("place", &House::place)
                         .Field("smoke", &House::smoke);
const auto s_RemoteConfiguration = Class<void>("Game.RemoteConfiguration")
                                       .StaticMethod("Listen", &Listen)
                                       .StaticMethod("TakeTold", &TakeTold)
                                       .StaticMethod("ReadNothing", &ReadNothing)
                                       .StaticMethod("ReadValues", &ReadValues)
                                       .StaticMethod("FillObjects", &FillObjects);
} // namespace
