// Gives a C function to callers of the library. Everything else stays hidden.
#pragma once

#ifdef _WIN32
#define ORX_EXPORT extern "C" __declspec(dllexport)
#else
#define ORX_EXPORT extern "C" __attribute__((visibility("default")))
#endif
