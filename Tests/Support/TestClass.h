/*
 * Turns one macro line into a class with its declaration and registration, so that a test can have
 * class hierarchies without writing bodies for them.
 */
#pragma once

#include "Runtime/BaseClasses/ClassRegistration.h"

// Classes that have nothing of their own, for tests that only look at what a class is and derives from:
//
//     TEST_CLASS(BoxCollider, Component, 5403)

#define TEST_CLASS(Name, Base, id) TEST_CLASS_OF_KIND(Name, Base, id, NATIVE)
#define ABSTRACT_TEST_CLASS(Name, Base, id) TEST_CLASS_OF_KIND(Name, Base, id, ABSTRACT)

// Kind is pasted into the name of the registration macro: NATIVE gives REGISTER_NATIVE_CLASS,
// ABSTRACT gives REGISTER_ABSTRACT_CLASS. Base must be a plain name without a namespace, because
// it also names the inherited constructors in Base::Base.
#define TEST_CLASS_OF_KIND(Name, Base, id, Kind)                                                                       \
    class Name : public Base                                                                                           \
    {                                                                                                                  \
        DECLARE_NATIVE_CLASS(Name, Base, id)                                                                           \
    public:                                                                                                            \
        using Base::Base;                                                                                              \
    };                                                                                                                 \
    REGISTER_##Kind##_CLASS(Name, "Test")
