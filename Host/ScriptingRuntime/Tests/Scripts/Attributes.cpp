#include "ScriptClasses/Script.h"

// Attributes on classes and methods, for tests of whoever looks for them.

using namespace QuarnEngine;

namespace
{

/// Anywhere, and passed on to derived classes.
struct Mark : System::Attribute
{
    Mark(const char* markText) : text(String::New(markText)) {}

    String* text;
};

/// An attribute that only stands on classes, and isn't inherited.
struct Seal : System::Attribute
{
};

/// An attribute that only stands on methods.
struct Bell : System::Attribute
{
};

struct Flaw : System::Attribute
{
    Flaw() { Throw<System::InvalidOperationException>("The flaw shows."); }
};

struct Bowl : Object
{
    void Ring() {}
};
struct PaintedBowl : Bowl
{
    void Ring() {}
    void Pour() {}
};
struct CrackedBowl : Object
{
};

const auto s_Mark = Class<Mark, System::Attribute>("Pottery.Mark", "Pottery.dll").Field("text", &Mark::text);
const auto s_Seal = Class<Seal, System::Attribute>("Pottery.Seal", "Pottery.dll")
                        .With<System::AttributeUsageAttribute>(4, false, false);
const auto s_Bell = Class<Bell, System::Attribute>("Pottery.Bell", "Pottery.dll")
                        .With<System::AttributeUsageAttribute>(64, false, true);
const auto s_Flaw = Class<Flaw, System::Attribute>("Pottery.Flaw", "Pottery.dll");

const auto s_Bowl = Class<Bowl>("Pottery.Bowl", "Pottery.dll")
                        .With<Mark>("clay")
                        .With<Seal>()
                        .With<Mark>("glaze")
                        .Method("Ring", &Bowl::Ring)
                        .With<Bell>();
const auto s_PaintedBowl = Class<PaintedBowl, Bowl>("Pottery.PaintedBowl", "Pottery.dll")
                               .Method("Ring", &PaintedBowl::Ring)
                               .Method("Pour", &PaintedBowl::Pour)
                               .With<Bell>()
                               .With<Mark>("water");
const auto s_CrackedBowl = Class<CrackedBowl>("Pottery.CrackedBowl", "Pottery.dll").With<Flaw>();

} // namespace
