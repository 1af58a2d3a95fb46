// Finds functions of the layer by name, as the core does. Hosts, tests and benchmarks call the layer this way too.
#pragma once

#include <stdexcept>
#include <string>

#include "frame/core.hpp"
#include "frame/scalar.hpp"

#ifdef _WIN32
#include <windows.h>
#else
#include <dlfcn.h>
#endif

namespace orx {

#ifndef _WIN32
// The layer lies in the folder of the core.
inline void* open_layer() {
    Dl_info core;
    dladdr(reinterpret_cast<void*>(orx_serv_allocate), &core);
    std::string path = core.dli_fname;
    return dlopen(path.replace(path.rfind('/') + 1, path.npos, "liborx_avx512.so").c_str(), RTLD_NOW);
}
#endif

// The address of a function of the layer, or null.
inline void* layer_symbol(const std::string& name) {
#ifdef _WIN32
    static HMODULE layer = LoadLibraryA("orx_avx512.2.dll");
    return layer ? reinterpret_cast<void*>(GetProcAddress(layer, name.c_str())) : nullptr;
#else
    static void* layer = open_layer();
    return layer ? dlsym(layer, name.c_str()) : nullptr;
#endif
}

template <class F> F* layer_function(const std::string& name) {
    if (auto function = layer_symbol(name)) return reinterpret_cast<F*>(function);
    throw std::runtime_error("the layer has no function " + name);
}

// The member of a family for element type T: '?' in the name stands for the precision letter.
template <class F, class T> F* layer_function(std::string name) {
    constexpr char letter = is_complex<T> ? (sizeof(T) == 8 ? 'c' : 'z') : (sizeof(T) == 4 ? 's' : 'd');
    name.at(name.find('?')) = letter;
    return layer_function<F>(name);
}

// Calls a member of a BLAS family, which takes every argument by reference: numbers and letters as they stand here.
template <class X> const void* by_reference(const X& argument) { return &argument; }
template <class X> const void* by_reference(X* array) { return array; }
template <class T, class... Arguments> void call_layer(const std::string& name, const Arguments&... arguments) {
    layer_function<void(decltype(by_reference(arguments))...), T>(name)(by_reference(arguments)...);
}

}  // namespace orx
