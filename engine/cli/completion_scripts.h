// The completion script of each shell. Where "@@WORDS@@" and its like stand, completion.cpp writes what the
// catalogue says.
#pragma once

#include <string_view>

namespace tarv::cli {

// _tarv walks the words before the cursor and extends path while each is a known word there:
// "config set" grows from '' through 'config'. The first word that is not known raises extra, and
// path then stays fixed. skip means that the next word is a flag's value. The test for "=" comes
// before the one for skip, so that a separate "=" does not use up the skip meant for the value
// behind it. Spaces around $word make the match cover whole words. Where COMPREPLY stays empty,
// `-o default` falls back to file names.
inline constexpr std::string_view bashScript = R"script(# bash completion for tarv. Load it with:
#   eval "$(tarv completion bash)"
# bash 3.2, the macOS default, loads nothing through source <(...).

_tarv_words() {
    case "$1" in
@@WORDS@@    esac
}

_tarv_flags() {
    case "$1" in
@@FLAGS@@    esac
}

_tarv_values() {
    case "$1" in
@@VALUES@@    esac
}

_tarv_takes_value() {
    case "$1" in
        @@TAKES_VALUE@@) return 0 ;;
    esac
    return 1
}

_tarv_takes_key() {
    case "$1" in
        @@TAKES_KEY@@) return 0 ;;
    esac
    return 1
}

_tarv_keys='@@KEYS@@'

_tarv_takes_settable_key() {
    case "$1" in
        @@TAKES_SETTABLE_KEY@@) return 0 ;;
    esac
    return 1
}

_tarv_settable_keys='@@SETTABLE_KEYS@@'

_tarv() {
    local cur="${COMP_WORDS[COMP_CWORD]}" flag='' path='' word words i extra=0 skip=0
    for (( i = 1; i < COMP_CWORD; i++ )); do
        word="${COMP_WORDS[i]}"
        # Newer versions hand over --flag=value as three words.
        if [[ "$word" == "=" ]]; then skip=1; continue; fi
        if (( skip )); then skip=0; continue; fi
        case "$word" in
            --*=*) continue ;;
            -*) flag="$word"; _tarv_takes_value "$word" && skip=1; continue ;;
        esac
        words=" $(_tarv_words "$path") "
        if (( extra == 0 )) && [[ "$words" == *" $word "* ]]; then
            path="${path:+$path }$word"
        else
            extra=$((extra + 1))
        fi
    done
    COMPREPLY=()
    if [[ "$cur" == "=" ]]; then cur=''; skip=1; fi
    if (( skip )); then
        words="$(_tarv_values "$flag")"
        [[ -n "$words" ]] && COMPREPLY=($(compgen -W "$words" -- "$cur"))
        return 0
    fi
    if [[ "$cur" == -* ]]; then
        COMPREPLY=($(compgen -W "$(_tarv_flags "$path")" -- "$cur"))
        return 0
    fi
    (( extra > 0 )) && return 0
    if _tarv_takes_settable_key "$path"; then
        COMPREPLY=($(compgen -W "$_tarv_settable_keys" -- "$cur"))
    elif _tarv_takes_key "$path"; then
        COMPREPLY=($(compgen -W "$_tarv_keys" -- "$cur"))
    else
        COMPREPLY=($(compgen -W "$(_tarv_words "$path")" -- "$cur"))
    fi
    return 0
}

complete -o default -F _tarv tarv
)script";

// The lookup functions answer through `reply`, which _tarv declares local and they see by dynamic
// scope; their default arms clear what an earlier lookup left. The walk starts at 2, as zsh counts
// from 1 and words[1] is the command. Items have the form word:description, so the description is
// cut off before ${names[(Ie)$word]} looks for an exact match, which gives 0 if there is none. For
// --flag=value, compset moves everything up to "=" out of the way, so the values match only what
// follows. compdef exists only after compinit, hence the check at the end.
inline constexpr std::string_view zshScript = R"script(# zsh completion for tarv. Load it after compinit with:
#   source <(tarv completion zsh)

_tarv_words() {
    case "$1" in
@@WORDS@@        *) reply=() ;;
    esac
}

_tarv_flags() {
    case "$1" in
@@FLAGS@@        *) reply=() ;;
    esac
}

_tarv_values() {
    case "$1" in
@@VALUES@@        *) reply=() ;;
    esac
}

_tarv_takes_value() {
    case "$1" in
        @@TAKES_VALUE@@) return 0 ;;
    esac
    return 1
}

_tarv_takes_key() {
    case "$1" in
        @@TAKES_KEY@@) return 0 ;;
    esac
    return 1
}

_tarv_keys=(@@KEYS@@)

_tarv_takes_settable_key() {
    case "$1" in
        @@TAKES_SETTABLE_KEY@@) return 0 ;;
    esac
    return 1
}

_tarv_settable_keys=(@@SETTABLE_KEYS@@)

_tarv() {
    local word path='' i extra=0 skip=0
    local -a reply names
    for (( i = 2; i < CURRENT; i++ )); do
        word=${words[i]}
        if (( skip )); then skip=0; continue; fi
        case $word in
            --*=*) continue ;;
            -*) _tarv_takes_value "$word" && skip=1; continue ;;
        esac
        _tarv_words "$path"
        names=(${reply%%:*})
        if (( extra == 0 && ${names[(Ie)$word]} )); then
            path=${path:+$path }$word
        else
            extra=$((extra + 1))
        fi
    done
    if (( skip )); then
        _tarv_values "${words[CURRENT-1]}"
        if (( ${#reply} )); then compadd -a reply; else _files; fi
        return
    fi
    if [[ ${words[CURRENT]} == --*=* ]]; then
        _tarv_values "${words[CURRENT]%%=*}"
        compset -P '*='
        if (( ${#reply} )); then compadd -a reply; else _files; fi
        return
    fi
    if [[ ${words[CURRENT]} == -* ]]; then
        _tarv_flags "$path"
        _describe -t options 'tarv option' reply
        return
    fi
    if (( extra > 0 )); then _files; return; fi
    if _tarv_takes_settable_key "$path"; then compadd -a _tarv_settable_keys; return; fi
    if _tarv_takes_key "$path"; then compadd -a _tarv_keys; return; fi
    _tarv_words "$path"
    if (( ${#reply} )); then _describe -t commands 'tarv command' reply; else _files; fi
}

if (( $+functions[compdef] )); then
    compdef _tarv tarv
else
    print -u2 'tarv completion: run compinit before loading this script'
fi
)script";

// Lookups print lines of word, tab and description, the form fish expects of candidates; the walk
// strips from the tab on before comparing. The first token is the command itself and is erased.
// prev ends as the last word before the cursor, so when skip is still 1 it names the flag whose
// value is wanted. For --period=to each candidate repeats the flag, as in --period=today, because
// fish matches against the whole token. `complete -f` turns file names off, so
// __fish_complete_path is called in the branches where a path may stand.
inline constexpr std::string_view fishScript = R"script(# fish completion for tarv. Load it with:
#   tarv completion fish | source

function __tarv_words
    switch $argv[1]
@@WORDS@@    end
end

function __tarv_flags
    switch $argv[1]
@@FLAGS@@    end
end

function __tarv_values
    switch $argv[1]
@@VALUES@@    end
end

function __tarv_takes_value
    contains -- $argv[1] @@TAKES_VALUE@@
end

function __tarv_takes_key
    contains -- $argv[1] @@TAKES_KEY@@
end

set -g __tarv_keys @@KEYS@@

function __tarv_takes_settable_key
    contains -- $argv[1] @@TAKES_SETTABLE_KEY@@
end

set -g __tarv_settable_keys @@SETTABLE_KEYS@@

function __tarv_complete
    set -l tokens (commandline -opc)
    set -l cur (commandline -ct)
    set -e tokens[1]
    set -l path ''
    set -l extra 0
    set -l skip 0
    set -l prev ''
    for word in $tokens
        set prev $word
        if test $skip = 1
            set skip 0
            continue
        end
        switch $word
            case '--*=*'
                continue
            case '-*'
                __tarv_takes_value $word; and set skip 1
                continue
        end
        set -l names (__tarv_words "$path" | string replace -r '\t.*' '')
        if test $extra = 0; and contains -- $word $names
            if test -z "$path"
                set path $word
            else
                set path "$path $word"
            end
        else
            set extra (math $extra + 1)
        end
    end
    if test $skip = 1
        set -l values (__tarv_values $prev)
        if test (count $values) -gt 0
            printf '%s\n' $values
        else
            __fish_complete_path $cur
        end
        return
    end
    if string match -q -- '--*=*' $cur
        set -l flag (string replace -r '=.*' '' -- $cur)
        for value in (__tarv_values $flag)
            printf '%s=%s\n' $flag $value
        end
        return
    end
    if string match -q -- '-*' $cur
        __tarv_flags "$path"
        return
    end
    if test $extra -gt 0
        __fish_complete_path $cur
        return
    end
    if __tarv_takes_settable_key "$path"
        printf '%s\n' $__tarv_settable_keys
        return
    end
    if __tarv_takes_key "$path"
        printf '%s\n' $__tarv_keys
        return
    end
    set -l words (__tarv_words "$path")
    if test (count $words) -gt 0
        printf '%s\n' $words
    else
        __fish_complete_path $cur
    end
end

complete -c tarv -f -a '(__tarv_complete)'
)script";

}  // namespace tarv::cli
