// Where Windows finds the libraries that the layer calls: those of this product in the layer's own folder, the
// threading runtimes in their sibling folders. The system's delay-load routine asks delay_load_hook before each load.
#ifdef _WIN32
#include <windows.h>

#include <delayimp.h>  // needs the one above

#include <atomic>
#include <cstring>

namespace {

constexpr int path_size = MAX_PATH;

wchar_t module_folder[path_size], kwt_folder[path_size], compiler_folder[path_size];
bool module_folder_known;
std::atomic_flag path_lock;

// Appends what fits; a name that cannot be widened is left out.
void append(wchar_t* path, const char* name) {
    wchar_t wide[path_size];
    if (MultiByteToWideChar(CP_ACP, 0, name, -1, wide, path_size) > 0)
        std::wcsncat(path, wide, path_size - 1 - std::wcslen(path));
}

// Fills the three folders once; an unknown own file name is asked for again next time.
bool module_dir_init() {
    if (module_folder_known) return true;
    HMODULE own;
    auto flags = GET_MODULE_HANDLE_EX_FLAG_FROM_ADDRESS | GET_MODULE_HANDLE_EX_FLAG_UNCHANGED_REFCOUNT;
    if (!GetModuleHandleExW(flags, reinterpret_cast<LPCWSTR>(&module_dir_init), &own)) return false;
    DWORD length = GetModuleFileNameW(own, module_folder, path_size);
    if (length == 0 || length >= path_size) return false;
    wchar_t* slash = std::wcsrchr(module_folder, L'\\');
    (slash ? slash[1] : module_folder[0]) = 0;
    std::wcscpy(kwt_folder, module_folder);
    append(kwt_folder, "..\\kwt\\vc14\\");
    std::wcscpy(compiler_folder, module_folder);
    append(compiler_folder, "..\\compiler\\");
    return module_folder_known = true;
}

bool folders_known() {
    while (path_lock.test_and_set(std::memory_order_acquire)) YieldProcessor();
    bool known = module_dir_init();
    path_lock.clear(std::memory_order_release);
    return known;
}

HMODULE load(const wchar_t* folder, const char* name, bool perhaps_loaded = false) {
    wchar_t path[path_size];
    std::wcscpy(path, folder);
    append(path, name);
    HMODULE module = nullptr;
    if (perhaps_loaded && GetModuleHandleExW(GET_MODULE_HANDLE_EX_FLAG_UNCHANGED_REFCOUNT, path, &module))
        return module;
    return LoadLibraryW(path);
}

HMODULE load_runtime(const wchar_t* folder, const char* name) {
    HMODULE module = load(folder, name, true);
    return module ? module : load(module_folder, name);
}

bool begins(const char* name, const char* prefix) { return std::strncmp(name, prefix, std::strlen(prefix)) == 0; }

// Null leaves the library to the default search.
FARPROC WINAPI delay_load_hook(unsigned notification, DelayLoadInfo* info) {
    if (notification != dliNotePreLoadLibrary || !info->szDll) return nullptr;
    const char* name = info->szDll;
    bool product = begins(name, "orx_"), threading = begins(name, "kwt12.dll"), openmp = begins(name, "libqvrt5md.dll");
    if (!(product || threading || openmp) || !folders_known()) return nullptr;
    HMODULE module = product ? load(module_folder, name) : load_runtime(threading ? kwt_folder : compiler_folder, name);
    return reinterpret_cast<FARPROC>(module);
}

}  // namespace

extern "C" {
PfnDliHook __pfnDliNotifyHook2 = delay_load_hook;
}
#endif
